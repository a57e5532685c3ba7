/*
 * Lets the user choose the computer on which a task's agent runs, or leave that choice open. The
 * options are built from the execution context, while the computer shown in the closed field comes
 * from useTaskDevice, which also weighs the agent and the task's needs. "No choice of its own" is
 * null in the props but the empty string among the picker's values, and the component translates
 * both ways. That is why a device with an empty id is kept out of the list: choosing it would read
 * as no choice.
 */
import { useState } from "react";
import { AGENT_LABEL, AGENTS, APP_LABEL } from "../../server/domain/agents.ts";
import type { Translator } from "../../server/domain/translate.ts";
import type { Agent, Device } from "../../server/domain/types.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Picker } from "../shell/picker.tsx";
import { cx } from "../shell/ui.tsx";
import {
  deviceState,
  type ExecutionContext,
  useExecution,
  useSignsOfLife,
  useTaskDevice,
} from "./execution.tsx";

/** The agents found on the computer, by command line and app. */
function harnesses({ agents }: Device, t: Translator): string[] {
  // Keeps the order of AGENTS. An agent with both command line and app gives two names, one with
  // neither gives none.
  return AGENTS.flatMap((agent) => [
    ...(agents[agent].cli ? [t(AGENT_LABEL[agent])] : []),
    ...(agents[agent].app ? [t(APP_LABEL[agent])] : []),
  ]);
}

/** What there is to choose from. The empty value leaves the choice to the project or to Tavrenly. */
export function computerOptions(
  { devices, desktop, ...context }: ExecutionContext,
  own: string | null,
  inherited: string | null,
  t: Translator,
) {
  // False without a project's computer, and undefined if its id isn't among the devices. Either
  // way the first option below reads "Automatic".
  const projects = inherited !== null && devices.find(({ id }) => id === inherited);
  const automatic = desktop
    ? t("This computer, or one that has what the task needs")
    : t("One that has what the task needs, else your default");
  // The first option has the empty value in both cases, so there is always a way back from a
  // computer of the task's own.
  const options = [
    projects
      ? { value: "", label: t("Project's computer, {0}", [projects.name]) }
      : { value: "", label: t("Automatic"), detail: automatic },
    ...devices
      .filter(({ id }) => id !== "")
      .map((device) => {
        // Joining an empty list gives an empty string, which is falsy, so a computer without
        // agents gets the fallback text.
        const agents = harnesses(device, t).join(", ") || t("No agents found");
        return {
          value: device.id,
          label: device.name,
          detail: `${deviceState(device, context, t)} · ${agents}`,
        };
      }),
  ];
  // A chosen computer that is no longer listed still needs an option, or the picker would hold a
  // value that it can't show. With devices d1 and d2 and own d7, the list is "", d1, d2, d7.
  if (own === null || options.some(({ value }) => value === own)) return options;
  return [...options, { value: own, label: t("Unavailable computer") }];
}

type PickerProps = {
  /** The task's own computer. */
  value: string | null;
  /** That of its project. */
  inherited: string | null;
  /**
   * The agent and the needs don't narrow the list: a computer that lacks them can still be chosen.
   */
  agent: Agent;
  needs: readonly string[];
  /** Null takes the task's own computer back. */
  onChange: (deviceId: string | null) => void;
  /** The look of the field. */
  trigger: string;
};

/** On which of the user's computers the agent of a task runs. */
export function ComputerPicker({ value, inherited, agent, needs, onChange, trigger }: PickerProps) {
  const t = useTranslation();
  const execution = useExecution();
  // The task's own computer wins over the project's. If both are null, useTaskDevice gets null.
  const { device } = useTaskDevice(value ?? inherited, agent, needs);
  const [isOpen, setOpen] = useState(false);
  useSignsOfLife(isOpen);
  // Starts with a comma because it is put straight after the name, as in "Runs on Studio, picked
  // automatically". It is used only if the task has no computer of its own.
  const why = inherited !== null ? t(", the project's computer") : t(", picked automatically");
  return (
    <Picker
      label={t("Computer")}
      title={device ? t("Runs on {0}{1}", [device.name, value === null ? why : ""]) : undefined}
      values={[value ?? ""]}
      options={computerOptions(execution, value, inherited, t)}
      onChange={([chosen]) => onChange(chosen || null)}
      onToggle={setOpen}
      trigger={cx(trigger, !device && "unset")}
      content={
        <>
          <Icon name="laptop" size={14} className="flex-none text-mut" />
          <span className="truncate">
            {device?.name ?? (value === null ? t("Computer") : t("Unavailable computer"))}
          </span>
          {device && value === null && (
            <span className="hint flex-none">{inherited !== null ? t("project") : t("auto")}</span>
          )}
        </>
      }
    />
  );
}
