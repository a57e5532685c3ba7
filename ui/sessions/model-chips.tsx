import { type ReactNode, useState } from "react";
import { AGENT_LABEL } from "../../server/domain/agents.ts";
import { toStamp } from "../../server/domain/dates.ts";
import { modelSelectionProblem } from "../../server/domain/models.ts";
import type { Agent, ModelSelection, Surface } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { cx, Menu, type MenuItem, PlainButton, toast } from "../shell/ui.tsx";
import { useTaskDevice } from "./execution.tsx";
import { longWhen } from "./sentences.ts";

/** No model's id can be this. */
const REFRESH = "\0refresh";

type ModelChipsProps = {
  agent: Agent;
  /** The task's own computer, else its project's. */
  deviceId: string | null;
  needs: readonly string[];
  surface: Surface | null;
  value: ModelSelection | null;
  /** Given a computer when a model of its list is chosen. */
  onChange: (selection: ModelSelection | null, deviceId?: string | null) => void;
  /** The look of the fields. */
  trigger: string;
  /** Stands in the field while no model is chosen. */
  empty?: string;
  disabled?: boolean;
};

/** Which model the agent of a task works with in a terminal, how hard it thinks and how fast. */
export function ModelChips(props: ModelChipsProps) {
  const { agent, deviceId, needs, surface, value, onChange, trigger, empty, disabled } = props;
  const t = useTranslation();
  const { run } = useAction();
  const [checking, setChecking] = useState(false);
  const { device } = useTaskDevice(deviceId, agent, needs);
  if (surface && surface !== "terminal") return null;

  const catalog = device?.agents[agent].models;
  const models = catalog?.available ? catalog.models : [];
  const choice = value?.agent === agent ? value : null;
  const model = models.find(({ id }) => id === choice?.model);

  const refresh = () =>
    run(async () => {
      setChecking(true);
      try {
        const { catalog, name } = await actions.taskModelsAction(agent, device!.id);
        if (catalog?.available) return;
        const where = name ? t(" on {0}", [name]) : "";
        toast(t("Sign in to {0}{1} to list its models", [t(AGENT_LABEL[agent]), where]), "error");
      } catch {
        toast(t("Couldn't check the models"), "error");
      } finally {
        setChecking(false);
      }
    });

  function choose(chosen: string) {
    if (chosen === REFRESH) refresh();
    else if (chosen) onChange({ agent, model: chosen, effort: null, speed: null }, device?.id || null);
    else if (value) onChange(null);
  }

  let status: string | null = null;
  if (!device) status = t("No computer to ask");
  else if (checking) status = t("Checking…");
  else if (!catalog) status = t("Not checked yet");
  else if (!catalog.available) status = t("Sign in to {0} on {1}", [t(AGENT_LABEL[agent]), device.name]);

  const field = (label: string, icon: ReactNode, isSet: boolean, content: string, title?: string) => (
    <PlainButton
      className={cx(trigger, !isSet && "unset")}
      aria-label={label}
      aria-description={isSet ? content : undefined}
      title={title}
      disabled={disabled}
    >
      {icon}
      <span className="truncate">{content}</span>
    </PlainButton>
  );
  const usual = { value: "", label: t("Default") };
  const speeds = model?.speeds ?? [];
  const speed = speeds.find(({ id }) => id === choice?.speed);
  return (
    <>
      <Menu
        width={260}
        trigger={field(
          t("Model"),
          <Icon name="cpu" size={14} className="flex-none text-mut" />,
          choice !== null,
          model?.name ?? choice?.model ?? empty ?? t("Model"),
          choice ? undefined : t("The agent's own model settings"),
        )}
        items={[
          { ...usual, hint: t("Agent's own") },
          ...models.map(({ id, name }) => ({ value: id, label: name })),
          ...(status ? [{ value: "\0status", label: status, disabled: true }] : []),
          ...(device
            ? [
                {
                  value: REFRESH,
                  icon: <Icon name="refresh" size={14} />,
                  label: t("Refresh list"),
                  hint: catalog && longWhen(toStamp(new Date(catalog.checkedAt)), toStamp(new Date()), t),
                  disabled: checking,
                },
              ]
            : []),
        ]}
        onSelect={choose}
      />
      {choice && model && model.efforts.length > 0 && (
        <Menu
          trigger={field(
            t("Thinking"),
            null,
            choice.effort !== null,
            choice.effort ? t("Thinking: {0}", [t(choice.effort)]) : t("Thinking"),
          )}
          items={[usual, ...model.efforts.map((effort): MenuItem => ({ value: effort, label: t(effort) }))]}
          onSelect={(effort) => onChange({ ...choice, effort: effort || null })}
        />
      )}
      {choice && speeds.length > 0 && (
        <Menu
          trigger={field(
            t("Speed"),
            null,
            choice.speed !== null,
            choice.speed ? t(speed?.name ?? choice.speed) : t("Speed"),
          )}
          items={[usual, ...speeds.map(({ id, name }): MenuItem => ({ value: id, label: t(name) }))]}
          onSelect={(speed) => onChange({ ...choice, speed: speed || null })}
        />
      )}
    </>
  );
}

/** Why the chosen model can't be used where the task runs, or null. */
export function useModelProblem(
  agent: Agent,
  deviceId: string | null,
  needs: readonly string[],
  surface: Surface | null,
  selection: ModelSelection | null,
): string | null {
  const t = useTranslation();
  const { device } = useTaskDevice(deviceId, agent, needs);
  const catalog = device?.agents[agent].models;
  const problem = modelSelectionProblem(selection, agent, surface ?? "terminal", catalog);
  return problem && t.generated(problem);
}
