import { expect, test } from "vitest";
import { inOrder } from "./together.ts";

test("changes of different records are sent side by side, all else in its order", async () => {
  const rounds: string[][] = [];
  let round: string[] = [];
  const operation = (name: string) => async (id: unknown) => {
    if (round.length === 0) rounds.push(round);
    round.push(`${name} ${id}`);
    await new Promise(setImmediate);
    round = [];
    return id;
  };
  const names = ["updateTask", "addSubtask", "addSessionEvent", "updateSession"];
  const operations = Object.fromEntries(names.map((name) => [name, operation(name)]));
  const createTasks = async (inputs: { title: string }[]) => {
    rounds.push(inputs.map(({ title }) => title));
    return inputs;
  };
  const together = inOrder({ ...operations, createTasks } as unknown as Parameters<typeof inOrder>[0]);

  const [one, two] = [{ title: "One" }, { title: "Two" }];
  const answers = await together(
    ["createTask", one],
    ["createTask", two],
    ["updateTask", 1, {}],
    ["updateTask", 2, {}],
    ["addSessionEvent", "1", "done"],
    ["updateSession", "1", {}],
    ["updateTask", 3, {}],
    ["addSubtask", 3, "Step"],
    ["addSubtask", 4, "Step"],
  );
  expect(answers).toEqual([one, two, 1, 2, "1", "1", 3, 3, 4]);
  expect(rounds).toEqual([
    ["One", "Two"],
    ["updateTask 1", "updateTask 2", "addSessionEvent 1"],
    ["updateSession 1", "updateTask 3"],
    ["addSubtask 3"],
    ["addSubtask 4"],
  ]);
  rounds.length = 0;
  const many = Array.from({ length: 45 }, (_, id) => ["updateTask", id, {}] as const);
  await together(...many);
  expect(rounds.map((ids) => ids.length)).toEqual([20, 20, 5]);
});
