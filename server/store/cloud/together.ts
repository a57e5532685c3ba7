import type { Task } from "../../domain/types.ts";
import type { Store, StoreFacade, TaskInput, Write } from "../contract.ts";
import { WRITES_AT_ONCE } from "./frame.ts";

/** What these write is told apart by the record that comes first in their input. All others wait for their turn. */
const CHANGES = {
  updateArea: "area",
  updateProject: "project",
  updateTask: "task",
  setSubtaskDone: "subtask",
  deleteSubtask: "subtask",
  updateEvent: "event",
  updatePreference: "preference",
  deletePreference: "preference",
  updateSession: "session",
  addSessionEvent: "session",
} satisfies { [Name in Write[0]]?: string };

const recordOf = ([name, id]: Write) =>
  Object.hasOwn(CHANGES, name) ? `${CHANGES[name as keyof typeof CHANGES]} ${id}` : null;

/** Those that come before anything else. */
function newTasksIn(writes: readonly Write[]): TaskInput[] {
  const inputs: TaskInput[] = [];
  for (const write of writes) {
    if (write[0] !== "createTask") break;
    inputs.push(write[1]);
  }
  return inputs;
}

export type BatchOperations = { createTasks(inputs: readonly TaskInput[]): Promise<Task[]> };

/** Does writes in their order, neighbouring changes of different records side by side and new tasks at once. */
export const inOrder = (operations: StoreFacade & BatchOperations): Store["together"] =>
  (async (...writes: Write[]) => {
    const answers: unknown[] = [];
    while (answers.length < writes.length) {
      const records = new Set<string>();
      const next = writes.slice(answers.length, answers.length + WRITES_AT_ONCE);
      const inputs = newTasksIn(next);
      if (inputs.length > 0) {
        answers.push(...(await operations.createTasks(inputs)));
        continue;
      }
      const end = next.findIndex((write) => {
        const record = recordOf(write);
        const waits = record === null || records.has(record);
        if (record) records.add(record);
        return waits;
      });
      const sideBySide = end < 0 ? next : next.slice(0, Math.max(1, end));
      const work = ([name, ...input]: Write) =>
        (operations[name] as (...input: unknown[]) => Promise<unknown>)(...input);
      answers.push(...(await Promise.all(sideBySide.map(work))));
    }
    return answers;
  }) as Store["together"];
