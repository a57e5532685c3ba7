import { IncomingMessage } from "node:http";
import { Socket } from "node:net";
import { expect, test } from "vitest";
import { HostedResponse, leaveSignIn } from "./left-sign-ins.ts";

const coded = (value: object) => Buffer.from(JSON.stringify(value)).toString("base64url");

/** The cookies in which a browser keeps a sign-in. */
function cookiesOf(id: string, renewal: string): string[] {
  const kept = coded({ access_token: `.${coded({ session_id: id })}.`, renewal, user: "a".repeat(60) });
  return `base64-${kept}`.match(/.{1,60}/g)!.map((piece, at) => `sb-x-auth-token.${at}=${piece}`);
}

test("a late answer brings no sign-in back that was left, though it sets only what a renewal changed", () => {
  const [left, kept] = [cookiesOf("left", "old"), cookiesOf("kept", "old")];
  const renewal = (id: string, sent: string[]) => cookiesOf(id, "new").filter((one) => !sent.includes(one));
  expect(renewal("left", left).length).toBeLessThan(left.length);
  leaveSignIn("left");
  const answers: [sent: string[], set: string[], passes: boolean][] = [
    [left, renewal("left", left), false],
    [left, kept, true],
    [kept, renewal("kept", kept), true],
  ];
  for (const [sent, set, passes] of answers) {
    const request = new IncomingMessage(new Socket());
    request.headers.cookie = sent.join("; ");
    const response = new HostedResponse(request);
    response.setHeader("set-cookie", ["theme=dark", ...set]).writeHead(200);
    expect(response.getHeader("set-cookie")).toEqual(["theme=dark", ...(passes ? set : [])]);
  }
});
