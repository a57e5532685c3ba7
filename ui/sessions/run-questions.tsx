import { type ReactNode, useId } from "react";
import type { TaskToRun } from "../../server/app/data/task-to-run.ts";
import { AGENT_LABEL, AGENTS, APP_LABEL, CLOUD_LABEL, SURFACES } from "../../server/domain/agents.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { Agent, Device, Surface } from "../../server/domain/types.ts";
import { AgentIcon, SurfaceIcon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { cx } from "../shell/ui.tsx";
import { CLI_LABEL, runProblem, surfaceText, toolsOf } from "./run-words.ts";

type QuestionProps = {
  title: string;
  /** Draws the options, which share the group's name. */
  children: (group: string) => ReactNode;
  hint?: string | null;
};

/** What the run sheet leaves to the user. */
export function Question({ title, children, hint }: QuestionProps) {
  const group = useId();
  return (
    <div role="radiogroup" aria-label={title}>
      <h3 className="section-head mt-0 mb-1.5">{title}</h3>
      <div className="-mx-3 grid grid-cols-1 gap-0.5">{children(group)}</div>
      {hint && <p className="mt-1 text-control text-mut">{hint}</p>}
    </div>
  );
}

type OptionProps = {
  /** What all options of one question share. */
  group: string;
  /** The accessible name: the rest describes it. */
  label: string;
  isChosen: boolean;
  disabled?: boolean;
  onChoose: () => void;
  children: ReactNode;
};

/** One answer to a question of the sheet. */
export function Option({ group, label, isChosen, disabled, onChoose, children }: OptionProps) {
  const about = useId();
  return (
    <label
      className={cx(
        "flex items-start gap-3 rounded-control px-3 py-2 has-checked:bg-accent-tint",
        disabled ? "opacity-50" : "not-has-checked:hover:bg-hover",
      )}
    >
      <input
        type="radio"
        name={group}
        className="mt-0.75 flex-none"
        aria-label={label}
        aria-describedby={about}
        checked={isChosen}
        disabled={disabled}
        onChange={onChoose}
      />
      <div id={about} className="min-w-0 flex-1">
        {children}
      </div>
    </label>
  );
}

type AgentProps = { agent: Agent | null; task: TaskToRun | null; onChoose: (agent: Agent) => void };

export function AgentQuestion({ agent, task, onChoose }: AgentProps) {
  const t = useTranslation();
  const hint = `${t("Pick who runs")} ${task?.key ?? t("it")}${t(": the task goes to that agent.")}`;
  return (
    <Question title={t("Agent")} hint={agent ? null : hint}>
      {(group) => (
        <div className="grid grid-cols-2 gap-1">
          {AGENTS.map((offered) => (
            <Option
              key={offered}
              group={group}
              label={t(AGENT_LABEL[offered])}
              isChosen={offered === agent}
              onChoose={() => onChoose(offered)}
            >
              <span className="flex items-center gap-2 text-fg2">
                <AgentIcon agent={offered} />
                {t(AGENT_LABEL[offered])}
              </span>
            </Option>
          ))}
        </div>
      )}
    </Question>
  );
}

type PlaceProps = {
  agent: Agent;
  computer: Device | null;
  task: TaskToRun | null;
  /** Null while the computer decides. */
  chosen: Surface | null;
  /** The task leaves it open. */
  isAutomatic: boolean;
  onChoose: (surface: Surface) => void;
};

export function PlaceQuestion({ agent, computer, task, chosen, isAutomatic, onChoose }: PlaceProps) {
  const t = useTranslation();
  const hint = isAutomatic
    ? t("In a terminal if {0} has the {1}, else in the {2}, unless you pick one here.", [
        computer?.name ?? t("its computer"),
        t(CLI_LABEL[agent]),
        t(APP_LABEL[agent]),
      ])
    : t("Where {0} says, unless you pick one here.", [task?.key ?? t("the task")]);
  return (
    <Question title={t("Where it runs")} hint={chosen ? null : hint}>
      {(group) =>
        SURFACES.map((surface) => {
          const problem = runProblem(agent, surface, computer, t);
          return (
            <Option
              key={surface}
              group={group}
              label={surfaceName(agent, surface, t)}
              isChosen={surface === chosen}
              disabled={problem !== null}
              onChoose={() => onChoose(surface)}
            >
              <span className="flex items-center gap-2 text-fg2">
                <SurfaceIcon surface={surface} className="text-mut" />
                {surfaceName(agent, surface, t)}
              </span>
              <span className="block text-caption text-mut">
                {problem ?? surfaceText(agent, surface, toolsOf(computer, agent), t)}
              </span>
            </Option>
          );
        })
      }
    </Question>
  );
}

function surfaceName(agent: Agent, surface: Surface, t: Translator): string {
  if (surface === "terminal") return t("Terminal");
  return surface === "desktop" ? t(APP_LABEL[agent]) : t(CLOUD_LABEL[agent]);
}
