import { AGENT_LABEL, AGENTS, CLOUD_LABEL } from "../../server/domain/agents.ts";
import type { Agent, Project, Surface, Task } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useSurfaces } from "../sessions/execution.tsx";
import { startSessionOrAsk } from "../sessions/start.ts";
import { AgentIcon, Icon, SurfaceIcon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Button, Menu, type MenuItem } from "../shell/ui.tsx";
import { surfacePhrase } from "./session-words.ts";
import type { SessionAction } from "./task-work.ts";

type StartProps = {
  task: Task;
  project: Project | undefined;
  /** Who starts unless the user chooses another. */
  agent: Agent;
  /** The task had a session before. */
  again: boolean;
  action: SessionAction;
};

/** Starts the task's agent, or one chosen from the menu, which the task then keeps. */
export function StartSessionButton({ task, project, agent, again, action: { busy, run } }: StartProps) {
  const t = useTranslation();
  const surfaces = useSurfaces();
  const name = AGENT_LABEL[agent];
  const computer = task.deviceId ?? project?.deviceId ?? null;
  const items = AGENTS.flatMap((offered) =>
    surfaces(offered, computer, task.needs).map((surface): MenuItem<`${Agent} ${Surface}`> => {
      const inCloud = t(CLOUD_LABEL[offered]);
      return {
        value: `${offered} ${surface}`,
        icon: <SurfaceIcon surface={surface} />,
        label:
          surface === "cloud" ? inCloud : `${AGENT_LABEL[offered]} ${surfacePhrase(offered, surface, t)}`,
        disabled: busy,
      };
    }),
  );

  const startAs = (doer: Agent, runIn: Surface) =>
    run(async () => {
      const keepsModel = doer === agent && runIn === "terminal";
      const choice = { agent: doer, runIn, ...(!keepsModel && { modelSettings: null }) };
      const saved = await actions.updateTaskAction(task.id, choice);
      return saved.ok ? startSessionOrAsk(task.id, doer, runIn) : saved;
    });

  return (
    <span className="split">
      <Button
        disabled={busy}
        title={
          task.runIn
            ? t("Runs {0}", [surfacePhrase(agent, task.runIn, t)])
            : t("Runs in a terminal when the CLI is installed, else in the desktop app")
        }
        onClick={() => run(() => startSessionOrAsk(task.id, agent, task.runIn))}
      >
        <AgentIcon agent={agent} />
        {again ? t("New session with {0}", [name]) : t("Start with {0}", [name])}
      </Button>
      <Menu
        align="right"
        width={250}
        trigger={
          <Button disabled={busy} aria-label={t("Choose agent and where it runs")}>
            <Icon name="chevronDown" size={12} />
          </Button>
        }
        items={items}
        onSelect={(chosen) => {
          const [doer, runIn] = chosen.split(" ") as [Agent, Surface];
          startAs(doer, runIn);
        }}
      />
    </span>
  );
}
