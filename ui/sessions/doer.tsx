import { AGENT_LABEL, AGENTS, DOER_LABEL } from "../../server/domain/agents.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { Agent, Doer, Project } from "../../server/domain/types.ts";
import { AgentIcon, Icon } from "../shell/icons.tsx";
import type { MenuItem } from "../shell/ui.tsx";

/* Who does a task: its user or an agent. */

export function DoerIcon({ doer }: { doer: Doer | null | undefined }) {
  if (doer === "human") return <Icon name="user" size={14} />;
  return doer ? <AgentIcon agent={doer} /> : <Icon name="terminal" size={14} />;
}

/** The last one leaves it to the project, which may not say: then the `usual` agent does it, or it is decided later. */
export const doerItems = (project: Project | undefined, usual: Agent | null, t: Translator): MenuItem[] => [
  { value: "human", icon: <DoerIcon doer="human" />, label: t("You"), hint: t("No agent session") },
  ...AGENTS.map((agent) => ({ value: agent, icon: <DoerIcon doer={agent} />, label: AGENT_LABEL[agent] })),
  {
    value: "",
    icon: <DoerIcon doer={project?.agent ?? usual} />,
    label: project?.agent
      ? t("Project default, {0}", [t(DOER_LABEL[project.agent])])
      : usual
        ? t("Default, {0}", [AGENT_LABEL[usual]])
        : t("Not decided"),
  },
];
