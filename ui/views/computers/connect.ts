import { APP_LABEL } from "../../../server/domain/agents.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import type { Agent } from "../../../server/domain/types.ts";
import { actions } from "../../actions.ts";
import type { useAction } from "../../shell/action.ts";

const PLACES: Record<Agent, string> = {
  claude: "Claude Code, for all projects",
  codex: "Codex's config.toml",
};

/** Connects the agent to the MCP server at `url` once the user agrees: it gets the token to the whole plan. */
export function askToConnect(
  agent: Agent,
  url: string,
  run: ReturnType<typeof useAction>["run"],
  t: Translator,
) {
  const question =
    "Add Tavrenly ({0}) to {1}, with your token? Sessions you start yourself, and those in the {2}, will report to this Tavrenly.";
  if (!confirm(t(question, [url, t(PLACES[agent]), t(APP_LABEL[agent])]))) return;
  run(() => actions.connectAgentAction(agent));
}
