import { isAgent } from "./agents.ts";
import { matches, recordOf, recordsOf } from "./json.ts";
import { printable, strings } from "./text.ts";
import type { Agent, AgentCatalog, AgentModel, ModelSelection, Surface } from "./types.ts";

/** These go into a shell command unquoted, so neither form may hold a space or a character special to a shell. */
const MODEL = /^[A-Za-z0-9][\w.:/-]{0,119}$/;
const LEVEL = /^[A-Za-z0-9][\w-]{0,29}$/;

const INVALID = "Invalid model settings. Select the model again.";

export function modelSelectionOf(value: unknown): ModelSelection | null {
  const { agent, model, effort = null, speed = null } = recordOf(value) ?? {};
  if (!isAgent(agent) || !matches(model, MODEL)) return null;
  if (effort !== null && !matches(effort, LEVEL)) return null;
  if (speed !== null && !matches(speed, LEVEL)) return null;
  return { agent, model, effort, speed };
}

/** Null for no choice. A malformed one is refused. */
export function checkedModelSelection(value: unknown): ModelSelection | null {
  const selection = modelSelectionOf(value);
  if (!selection && value !== null && value !== undefined) throw new Error(INVALID);
  return selection;
}

/** A stored or reported model list. One that doesn't say when it was read is none. */
export function modelCatalogOf(value: unknown): AgentCatalog | undefined {
  const { checkedAt, available, models } = recordOf(value) ?? {};
  if (typeof checkedAt !== "string" || Number.isNaN(Date.parse(checkedAt))) return undefined;
  const kept = new Map<string, AgentModel>();
  for (const { id, name, efforts, speeds } of recordsOf(models, 50)) {
    if (!matches(id, MODEL) || kept.has(id)) continue;
    kept.set(id, {
      id,
      name: nameOf(name, id),
      efforts: [...new Set(strings(efforts).filter((effort) => LEVEL.test(effort)))].slice(0, 12),
      speeds: recordsOf(speeds, 8).flatMap((speed) =>
        matches(speed.id, LEVEL) ? [{ id: speed.id, name: nameOf(speed.name, speed.id) }] : [],
      ),
    });
  }
  return { checkedAt, available: available === true && kept.size > 0, models: [...kept.values()] };
}

/** Why a task's stored choice can't be used for a launch. Null when it can, or when there is none. */
export function modelSelectionProblem(
  selection: unknown,
  agent: Agent,
  surface: Surface,
  catalog: AgentCatalog | null | undefined,
): string | null {
  if (selection === null || selection === undefined) return null;
  const choice = modelSelectionOf(selection);
  if (!choice) return INVALID;
  if (choice.agent !== agent) {
    return "The model was selected for another agent. Select it again or use Default.";
  }
  if (surface !== "terminal") {
    return "Model settings can be applied to terminal sessions. Choose Terminal or use Default model settings.";
  }
  if (!catalog?.available) {
    return "Couldn't check this account's models on this computer. Refresh the model list or use Default.";
  }
  const model = catalog.models.find(({ id }) => id === choice.model);
  if (!model) {
    return "This model is no longer available on this computer's agent account. Select it again or use Default.";
  }
  if (choice.effort !== null && !model.efforts.includes(choice.effort)) {
    return "This thinking level is no longer available for the model. Select it again or use Default.";
  }
  if (choice.speed !== null && !model.speeds.some(({ id }) => id === choice.speed)) {
    return "This speed is no longer available for the model. Select it again or use Default.";
  }
  return null;
}

function nameOf(name: unknown, id: string): string {
  return printable(name, 80) || id;
}
