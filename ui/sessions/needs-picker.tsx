import { AGENTS } from "../../server/domain/agents.ts";
import { cleanNeeds, MAX_NEEDS, needKey, toolsOn } from "../../server/domain/needs.ts";
import type { Agent, Device } from "../../server/domain/types.ts";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { Picker } from "../shell/picker.tsx";
import { cx } from "../shell/ui.tsx";
import { useExecution } from "./execution.tsx";

type Offered = { name: string; computers: Set<string> };

/** What the agents report on the user's computers, and what is chosen already, each once whatever its spelling. */
export function offeredNeeds(
  devices: readonly Device[],
  agents: readonly Agent[],
  values: readonly string[],
): Map<string, Offered> {
  const offered = new Map<string, Offered>();
  const add = (tool: string, computer?: string) => {
    const [name] = cleanNeeds([tool]);
    if (!name) return;
    const entry = offered.get(needKey(name)) ?? { name, computers: new Set() };
    if (computer) entry.computers.add(computer);
    offered.set(needKey(name), entry);
  };
  for (const device of devices) {
    for (const agent of agents) for (const tool of toolsOn(device, agent) ?? []) add(tool, device.name);
  }
  for (const value of values) add(value);
  return offered;
}

type NeedsPickerProps = {
  values: readonly string[];
  onChange: (needs: string[]) => void;
  /** Without one the tools of all agents are offered. */
  agent?: Agent | null;
  /** Hands the choice over when the list closes. */
  deferred?: boolean;
  /** The look of the field. */
  trigger: string;
  /** Stands in the field while nothing is chosen. */
  empty?: string;
};

/** The MCP servers and connectors that a task's agent needs. */
export function NeedsPicker({ values, onChange, agent, deferred, trigger, empty }: NeedsPickerProps) {
  const t = useTranslation();
  const { devices } = useExecution();
  const offered = offeredNeeds(devices, agent ? [agent] : AGENTS, values);
  const options = [...offered]
    .map(([value, { name, computers }]) => ({
      value,
      label: name,
      detail: computers.size > 0 ? t("On {0}", [[...computers].join(", ")]) : t("Not reported by a computer"),
    }))
    .sort((one, other) => one.label.localeCompare(other.label, t.language));
  return (
    <Picker
      label={t("MCP servers and connectors")}
      title={t("MCP servers or connectors its agent needs on the computer")}
      values={cleanNeeds(values).map(needKey)}
      options={options}
      multiple
      deferred={deferred}
      max={MAX_NEEDS}
      custom={(typed) => cleanNeeds([typed])[0]}
      onChange={(keys) => onChange(cleanNeeds(keys.map((key) => offered.get(key)?.name ?? key)))}
      trigger={cx(trigger, values.length === 0 && "unset")}
      content={
        <>
          <Icon name="plug" size={14} className="flex-none text-mut" />
          <span className="truncate">{values.join(", ") || (empty ?? t("MCP servers"))}</span>
        </>
      }
    />
  );
}
