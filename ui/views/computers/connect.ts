import type { Endpoint } from "../../../server/app/data/computers-page.ts";
import { APP_LABEL } from "../../../server/domain/agents.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import type { Agent } from "../../../server/domain/types.ts";
import { actions } from "../../actions.ts";
import type { useAction } from "../../shell/action.ts";
import { userAgrees } from "../../shell/agreement.ts";

const PLACES: Record<Agent, string> = {
  claude: "Claude Code, for all projects",
  codex: "Codex's config.toml",
};

/** Connects the agent to the planner's MCP server once the user agrees. */
export async function askToConnect(
  agent: Agent,
  { url, cloud }: Endpoint,
  run: ReturnType<typeof useAction>["run"],
  t: Translator,
) {
  const [place, app] = [t(PLACES[agent]), t(APP_LABEL[agent])];
  const question = cloud
    ? t(
        "Set up {0} to use Tavrenly Cloud ({1})? A terminal opens where it signs in; allow it in the browser. Sessions you start yourself, and those in the {2}, will report to your account.",
        [place, url, app],
      )
    : t(
        "Add Tavrenly ({0}) to {1}, with your token? Sessions you start yourself, and those in the {2}, will report to this Tavrenly.",
        [url, place, app],
      );
  if (await userAgrees(question)) run(() => actions.connectAgentAction(agent));
}
