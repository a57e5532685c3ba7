import { readJson, recordOf } from "../domain/json.ts";

const partOf = (token: string, at: number) =>
  recordOf(readJson(Buffer.from(token.split(".")[at] ?? "", "base64url").toString()));

/** What a token of the service's says, genuine or not. */
export const headerOf = (token: string) => partOf(token, 0);
export const claimsOf = (token: string) => partOf(token, 1);
