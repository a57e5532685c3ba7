import { expect, test } from "vitest";
import { issueSessionToken } from "../../device/tokens.ts";
import { store } from "../../store/facade.ts";
import { connectAgent, startDay } from "../agent.testing.ts";

test("a task is created from how people describe it, and read back whole", async () => {
  const { call } = await startDay();
  await call("create_project", { name: "New site", area: "DEV", target_date: "2026-04-01" });
  const created = await call("create_task", {
    title: " Write the copy ",
    project: "site",
    description: "For `/about`.",
    due: "friday 17:00",
    planned: "tomorrow",
    priority: "high",
    estimate_minutes: 90,
    labels: ["#Copy", "copy"],
    done_when: ["It reads well"],
    subtasks: ["Draft", " ", "Review"],
    agent: "human",
    repeat: "week",
  });
  expect(created).toBe(
    "Created DEV-1 · Todo · High · Write the copy · New site · due 2026-03-06 17:00 (Fri) · planned 2026-03-06 (Fri) · every week · #copy · 1 Done when item · 2 sub-tasks.",
  );
  await call("create_task", { title: "Reply to the printer", area: "work", related_project: "new site" });
  await call("create_task", { title: "Publish", project: "new-site" });
  await call("connect_tasks", { from: "DEV-1", to: "DEV-2" });

  expect(await call("get_task", { task: "dev-1" })).toBe(`\
DEV-1 · Write the copy
Status: Todo · Priority: High
Where: project New site (new-site) in Dev
Due: 2026-03-06 17:00 (Fri) · Planned for: 2026-03-06 (Fri)
Repeats: every week; done, it comes back as a new task at its next date
Estimate: 1h 30m · Done by: the user (human), never an agent session
Labels: copy

Description:
For \`/about\`.

Done when:
1. It reads well

Sub-tasks:
1. [ ] Draft
2. [ ] Review

Before: DEV-2

Created 2026-03-05 10:00:00 · updated 2026-03-05 10:00:00`);
  expect(await call("get_task", { task: "WRK-1" })).toBe(`\
WRK-1 · Reply to the printer
Status: Todo · Priority: No priority
Where: area Work
About: project New site (new-site), without being part of it
Estimate: 1h

Description: none

Created 2026-03-05 10:00:00 · updated 2026-03-05 10:00:00`);
});

test("a task that can't be created as described isn't created at all", async () => {
  const { call, expectRefusals } = await startDay();
  await call("create_project", { name: "New site", area: "dev" });
  const task = (change: object) => ({ tasks: [{ title: "First" }, { title: "Second", ...change }] });
  const noProject = (name: string) => `No project matches "${name}". Projects: New site (new-site).`;
  await expectRefusals([
    ["create_task", { title: " " }, "A task needs a title."],
    [
      "create_task",
      { title: "Task", project: "new site", area: "work" },
      "Project New site is in Dev, not work. Leave out the area.",
    ],
    ["create_tasks", task({ title: "" }), "Every task needs a title."],
    ["create_tasks", task({ planned: "2026-02-30" }), "2026-02-30 is not a real date."],
    ["create_tasks", task({ related_project: "old site" }), noProject("old site")],
    ["create_tasks", { project: " ", ...task({}) }, noProject(" ")],
  ]);
  expect(await call("create_task", { title: "Task", due: "", planned: " " })).toBe(
    "Created INB-1 · Todo · Task · Inbox.",
  );
  expect(await call("create_tasks", { area: "no area", ...task({ due: "today" }) })).toBe(
    "Created 2 tasks:\nINB-2 · Todo · First · Inbox\nINB-3 · Todo · Second · Inbox · due 2026-03-05 (Thu)",
  );
});

test("an agent's titles have an end, and longer ones from elsewhere are read at once", async () => {
  const { call } = await startDay();
  const long = { title: "a".repeat(1001) };
  expect(await call("create_task", long)).toContain("title: Use at most 1,000 characters here.");
  expect(await call("create_tasks", { tasks: [long] })).toContain("Use at most 1,000 characters here.");
  await store.createTask({ title: `Much${" ".repeat(500_000)}nothing`, description: "a".repeat(99_999) });
  expect(await call("list_tasks", { search: "nothing" })).toMatch(/nothing · Inbox$/);
  expect(await call("update_task", { task: "INB-1", append_to_description: "b" })).toBe(
    "✗ The description has no room for that. Replace it with a shorter one, or put this into a new task or your report.",
  );
  expect(await call("update_task", { task: "INB-1", title: "Short" })).toContain("Updated INB-1");
});

test("left out, null and empty are three things to a task", async () => {
  const { call } = await startDay();
  await call("create_task", {
    title: "Task",
    area: "work",
    due: "friday",
    planned: "friday 9:00",
    labels: ["a"],
  });
  const given = async (change: object) => {
    await call("update_task", { task: "WRK-1", ...change });
    const { dueDate, plannedDate, plannedTime, labels, description } = (await store.getTask("WRK-1"))!;
    return [dueDate, plannedDate, plannedTime, labels.join(), description];
  };
  expect(await given({})).toEqual(["2026-03-06", "2026-03-06", "09:00", "a", ""]);
  expect(await given({ due: "" })).toEqual([null, "2026-03-06", "09:00", "a", ""]);
  expect(await given({ planned: null, add_labels: ["#B", "b"], remove_labels: ["A"] })).toEqual([
    null,
    null,
    null,
    "b",
    "",
  ]);
  expect(await given({ description: "One\n\n", labels: ["#C"] })).toEqual([null, null, null, "c", "One\n\n"]);
  expect((await given({ append_to_description: " Two " }))[4]).toBe("One\n\nTwo");
});

test("a task moves between projects and areas only where that makes sense", async () => {
  const { call, expectRefusals } = await startDay();
  await call("create_project", { name: "New site", area: "dev" });
  await call("create_task", { title: "Task", project: "new site", subtasks: ["One", "Two"] });
  await expectRefusals([
    [
      "update_task",
      { task: "DEV-1", project: "new site", area: "work" },
      "Project New site is in Dev; leave out the area when moving to a project.",
    ],
    ["update_task", { task: "DEV-1", title: " " }, "The title can't be empty."],
    [
      "update_task",
      { task: "DEV-1", title: "New", remove_subtasks: [""] },
      'DEV-1 has no sub-task "". Its sub-tasks: 1. One; 2. Two.',
    ],
    ["delete_task", { task: "1" }, "No task 1. Task keys look like WRK-12; list_tasks finds them."],
  ]);
  const place = async (change: object) => {
    await call("update_task", { task: "DEV-1", ...change });
    const { projectId, areaId } = (await store.getTask("DEV-1"))!;
    return [projectId, areaId];
  };
  expect(await place({ area: "dev" })).toEqual(["new-site", "dev"]);
  expect(await place({ area: "work" })).toEqual([null, "work"]);
  expect(await place({ project: "new site" })).toEqual(["new-site", "dev"]);
  expect(await place({ project: null })).toEqual([null, "dev"]);
  expect(await place({ area: null })).toEqual([null, null]);
  expect(
    await call("update_task", { task: "DEV-1", complete_subtasks: ["2"], add_subtasks: ["Three"] }),
  ).toBe("Updated DEV-1 · Todo · Task · Inbox · 1/3 sub-tasks done.");
});

test("several tasks are found, and changed at once or not at all", async () => {
  const { call, expectRefusals } = await startDay();
  await call("create_task", {
    title: "Send the budget",
    area: "work",
    due: "2026-03-04T09:00",
    priority: "urgent",
  });
  await call("create_task", {
    title: "Budget talk",
    description: "With Eve",
    area: "work",
    planned: "friday 9:00",
  });
  await call("create_task", { title: "Rest", status: "done" });
  const found = async (filters: Record<string, unknown>) =>
    (await call("list_tasks", filters)).match(/[A-Z]{3}-\d/g)?.join(" ");
  expect(await found({})).toBe("WRK-1 WRK-2");
  expect(await found({ include_done: true })).toBe("WRK-1 WRK-2 INB-1");
  expect(await found({ status: ["done"] })).toBe("INB-1");
  expect(await found({ status: [], priority: [], due_from: "" })).toBe("WRK-1 WRK-2");
  expect(await found({ search: "eve BUDGET" })).toBe("WRK-2");
  expect(await found({ overdue: true, due_to: "yesterday" })).toBe("WRK-1");
  expect(await found({ planned_from: "today", area: "WRK" })).toBe("WRK-2");
  expect(await found({ area: "inbox" })).toBe(undefined);
  expect(await call("list_tasks", { limit: 1 })).toContain(
    "\n…and 1 more. Narrow the filters or raise the limit.",
  );

  const tasks = ["wrk-1", " WRK-2"];
  await expectRefusals([
    [
      "list_tasks",
      { due_from: "monday", due_to: "friday" },
      "due_to, 2026-03-06 (Fri), is before due_from, 2026-03-09 (Mon).",
    ],
    [
      "bulk_update_tasks",
      { tasks: [...tasks, "WRK-3"], status: "done" },
      "No task WRK-3. Task keys look like WRK-12; list_tasks finds them.",
    ],
    [
      "bulk_update_tasks",
      { tasks, shift_days: 1, due: null },
      "Use either shift_days or due/planned, not both.",
    ],
  ]);
  expect(await call("bulk_update_tasks", { tasks, shift_days: 2, area: "dev", add_labels: ["q1"] })).toBe(
    `Updated 2 tasks:
WRK-1 · Todo · Urgent · Send the budget · Dev · due 2026-03-06 09:00 (Fri) · #q1
WRK-2 · Todo · Budget talk · Dev · planned 2026-03-08 09:00 (Sun) · #q1`,
  );
  // A time alone is on each task's own day, and today where it has none or that is over.
  expect(await call("bulk_update_tasks", { tasks, due: "19:00", planned: "5pm" })).toBe(
    `Updated 2 tasks:
WRK-1 · Todo · Urgent · Send the budget · Dev · due 2026-03-06 19:00 (Fri) · planned 2026-03-05 17:00 (Thu) · #q1
WRK-2 · Todo · Budget talk · Dev · due 2026-03-05 19:00 (Thu) · planned 2026-03-08 17:00 (Sun) · #q1`,
  );
  await call("bulk_update_tasks", { tasks, planned: "2026-03-04" });
  expect(await call("bulk_update_tasks", { tasks, planned: "5pm" })).toContain("planned 2026-03-05 17:00");
  expect(await call("bulk_update_tasks", { tasks, shift_days: 0, due: "" })).not.toContain("due");
});

test("a session's agent adds open tasks and details its own task, nothing else", async () => {
  await startDay();
  const { id: taskId } = await store.createTask({ title: "Own" });
  await store.createTask({ title: "Other" });
  const session = await store.createSession({ taskId, agent: "codex" });
  const { call, expectRefusals } = await connectAgent({ token: issueSessionToken(session.id, taskId) });
  const notOwn = (key: string) =>
    `This session can only change its own task, not ${key}. Create a new task for follow-up work instead.`;
  await expectRefusals([
    [
      "create_task",
      { title: "New", status: "done" },
      "A session can only add open tasks (todo or backlog). The user decides what's done.",
    ],
    ["update_task", { task: "INB-2", title: "New" }, notOwn("INB-2")],
    [
      "update_task",
      { task: "INB-1", status: "todo" },
      "A session can't change its task's status, agent, project or area. Call finish_task when the work is ready to check.",
    ],
    [
      "update_task",
      { task: "INB-1", folder: null },
      "A session can't change where or in which folder its task's sessions run, or what they need.",
    ],
  ]);
  expect(await call("update_task", { task: "INB-1", title: "Mine", add_subtasks: ["Step"] })).toBe(
    "Updated INB-1 · Todo · Mine · Inbox · 0/1 sub-tasks done.",
  );
  expect(await call("create_task", { title: "New" })).toBe("Created INB-3 · Todo · New · Inbox.");

  const steps = Array.from({ length: 200 }, (_, at) => `Step ${at}`);
  expect(await call("update_task", { task: "INB-1", add_subtasks: steps })).toContain(
    "at most 200 sub-tasks",
  );
  expect(await call("update_task", { task: "INB-1", labels: [...steps, "one more"] })).toContain(
    "at most 200",
  );
  const answers = await Promise.all(steps.map((title) => call("create_task", { title })));
  expect(answers.filter((answer) => answer.startsWith("Created"))).toHaveLength(99);
});
