import { APP_LABEL, CLOUD_LABEL, DEFAULT_AGENT, DOER_LABEL, surfaceOf } from "../../server/domain/agents.ts";
import type { Agent, Doer, Surface } from "../../server/domain/types.ts";
import { ComputerPicker } from "../sessions/computer-picker.tsx";
import { DoerIcon, doerItems } from "../sessions/doer.tsx";
import { useComputerChoice, useExecutionIssues, useSurfaces, useTaskDevice } from "../sessions/execution.tsx";
import { Issues } from "../sessions/issues.tsx";
import { ModelChips, useModelProblem } from "../sessions/model-chips.tsx";
import { NeedsPicker } from "../sessions/needs-picker.tsx";
import { SurfaceIcon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Menu } from "../shell/ui.tsx";
import { Chip } from "./chips.tsx";
import type { Choices, Values } from "./quick-add-values.ts";

type AgentProps = {
  values: Values;
  /** The last choice of its kind hands the focus back to the line. */
  choose: (choices: Choices, final?: boolean) => void;
};

/** Who does the task, and where an agent runs. */
export function AgentChoices({ values, choose }: AgentProps) {
  const t = useTranslation();
  const { agent } = values;
  const heading = agent ? t("Agent") : t("Done by");
  return (
    <section aria-label={heading}>
      <h3 className="section-head">{heading}</h3>
      <div className="chips">
        <DoerMenu values={values} choose={choose} />
        {agent && <AgentSettings agent={agent} values={values} choose={choose} />}
      </div>
    </section>
  );
}

/** Where the agent runs, what it needs there and with which model it works. */
function AgentSettings({ agent, values, choose }: AgentProps & { agent: Agent }) {
  const { runIn, deviceId, runsOn, needs, modelSettings, project } = values;
  const issues = useExecutionIssues(runsOn, agent, runIn, needs);
  const modelProblem = useModelProblem(agent, runsOn, needs, runIn, modelSettings);
  return (
    <>
      <RunInMenu agent={agent} values={values} choose={choose} />
      {useComputerChoice(deviceId) && (
        <ComputerPicker
          trigger="chip"
          value={deviceId}
          inherited={project?.deviceId ?? null}
          agent={agent}
          needs={needs}
          // Another computer may offer other models.
          onChange={(chosen) => choose({ deviceId: chosen, modelSettings: undefined }, false)}
        />
      )}
      <NeedsPicker
        trigger="chip"
        values={needs}
        agent={agent}
        onChange={(needs) => choose({ needs }, false)}
      />
      <ModelChips
        trigger="chip"
        agent={agent}
        deviceId={runsOn}
        needs={needs}
        surface={runIn}
        value={modelSettings}
        onChange={(modelSettings, deviceId) =>
          choose({
            modelSettings,
            modelProject: project?.id ?? null,
            ...(deviceId && { deviceId }),
            ...(modelSettings && { runIn: "terminal" }),
          })
        }
      />
      <Issues items={[...issues, modelProblem]} className="w-full pt-1" />
    </>
  );
}

function DoerMenu({ values: { doer, agent, project }, choose }: AgentProps) {
  const t = useTranslation();
  const name = t(DOER_LABEL[doer ?? agent ?? "human"]);
  return (
    <Menu
      width={260}
      trigger={
        <Chip
          icon={<DoerIcon doer={agent ?? "human"} />}
          aria-label={t("Done by: {0}", [name])}
          title={doer ? undefined : t("The project's default")}
        >
          {name}
        </Chip>
      }
      items={doerItems(project, DEFAULT_AGENT, t)}
      onSelect={(chosen) =>
        choose({
          agent: (chosen || null) as Doer | null,
          modelSettings: undefined,
          ...(chosen === "human" && { runIn: null }),
        })
      }
    />
  );
}

function RunInMenu({ agent, values, choose }: AgentProps & { agent: Agent }) {
  const t = useTranslation();
  const { runIn, runsOn, needs } = values;
  const { device } = useTaskDevice(runsOn, agent, needs);
  const surfaces = useSurfaces();
  const names: Record<Surface, string> = {
    terminal: t("Terminal"),
    desktop: t(APP_LABEL[agent]),
    cloud: t("Cloud"),
  };
  const shown = surfaceOf(runIn, device?.checkedAt ? device.agents[agent] : null);
  return (
    <Menu
      width={280}
      trigger={
        <Chip
          icon={<SurfaceIcon surface={shown} />}
          aside={!runIn && <span className="tag -mr-1 ml-0.5">{t("Automatic")}</span>}
          aria-label={t("Run in: {0}", [runIn ? names[runIn] : t("Automatic")])}
          title={
            runIn
              ? undefined
              : t("Picked automatically: the terminal when the CLI is installed, else the app")
          }
        >
          {names[shown]}
        </Chip>
      }
      items={[
        { value: "", label: t("Automatic"), hint: t("Terminal, else the app") },
        { value: "terminal", icon: <SurfaceIcon surface="terminal" />, label: names.terminal },
        { value: "desktop", icon: <SurfaceIcon surface="desktop" />, label: names.desktop },
        ...(surfaces(agent, runsOn, needs).includes("cloud")
          ? [{ value: "cloud", icon: <SurfaceIcon surface="cloud" />, label: t(CLOUD_LABEL[agent]) }]
          : []),
      ]}
      onSelect={(chosen) =>
        choose({
          runIn: (chosen || null) as Surface | null,
          // Only a terminal's agent takes one.
          ...(chosen !== "terminal" && { modelSettings: undefined }),
        })
      }
    />
  );
}
