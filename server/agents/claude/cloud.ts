import { safeText } from "../../domain/text.ts";
import type { Cloud } from "../driver.ts";

export const cloud: Cloud = {
  page: "https://claude.ai/code",
  problem: () => null,
  inTerminal: {
    send: (tool, prompt) => `${tool} --cloud "${safeText(prompt, 3000)}"`,
    pull: (tool) => `${tool} --teleport`,
    pulled: "Opened a terminal to pull the cloud session in (claude --teleport)",
  },
};
