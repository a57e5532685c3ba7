import manifest from "../../package.json" with { type: "json" };
import { appVersionOk } from "../domain/computers.ts";

/** The app's version as this computer reports it. */
export const appVersion: string | null = appVersionOk(manifest.version) ? manifest.version : null;
