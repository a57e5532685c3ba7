import { MODE } from "../../device/mode.ts";
import { rotateOwnerToken } from "../../device/tokens.ts";
import type { ActionResult } from "../../domain/types.ts";
import { refreshAndAnswer, refuse } from "./guard.ts";

export async function rotateMcpTokenAction(): Promise<ActionResult> {
  if (MODE !== "desktop") return refuse("Agents connect to the Tavrenly desktop app.");
  rotateOwnerToken();
  return refreshAndAnswer({ ok: true, message: "New token made. Connect your agents again." });
}
