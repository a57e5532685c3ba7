import { expect, test } from "vitest";
import { store } from "../../store/facade.ts";
import { startDay } from "../agent.testing.ts";

test("an area is found by whatever it is called, made and changed", async () => {
  const { call, expectRefusals } = await startDay();
  for (const area of ["WRK", "work", " Work "]) {
    expect(await call("list_projects", { area })).toBe("No projects in Work.");
  }
  expect(await call("create_area", { name: "Workshop", color: "teal", icon: "Hammer" })).toBe(
    "Created area Workshop · id workshop · key WR2 · Teal · icon hammer.",
  );
  expect(await call("update_area", { area: "WR2", name: "Garage", icon: "NONE", color: "#abc" })).toBe(
    "Updated area Garage · id workshop · key GRG · #AABBCC.",
  );
  expect(await call("list_areas")).toContain(
    "\nGarage · id workshop · key GRG · #AABBCC · 0 projects · 0 open tasks",
  );
  const areas =
    "Work (work), Personal (personal), Health (health), Learning (learning), Dev (dev), Garage (workshop)";
  await expectRefusals([
    ["create_area", { name: " " }, "An area needs a name."],
    ["update_area", { area: "dev", name: "" }, "The name can't be empty."],
    [
      "delete_area",
      { area: "e" },
      '"e" matches several areas: Personal, Health, Learning, Dev, Garage. Be more specific.',
    ],
    ["delete_area", { area: " " }, `No area matches " ". Areas: ${areas}.`],
  ]);
});

test("a name means what is called so today, whatever ids and keys say", async () => {
  const { call, expectRefusals } = await startDay();
  await call("update_area", { area: "dev", name: "Engineering" });
  await call("create_area", { name: "Dev" });
  await call("create_area", { name: "Engineering" });
  await expectRefusals([
    [
      "delete_area",
      { area: "Engineering" },
      '"Engineering" matches several areas: Engineering (dev), Engineering (engineering). Use the id.',
    ],
  ]);
  expect(await call("delete_area", { area: "Dev" })).toMatch(/^Deleted area Dev\./);
  expect(await call("delete_area", { area: "dev" })).toMatch(/^Deleted area Engineering\./);
  expect((await store.listAreas()).map(({ id }) => id)).toContain("engineering");

  for (const area of ["work", "health"]) await call("create_project", { name: "site", area });
  expect(await call("delete_project", { project: "site-2" })).toMatch(/stay in Health\.$/);
});

test("projects are made, chained, moved and deleted, and their tasks stay", async () => {
  const { call, expectRefusals } = await startDay();
  expect(
    await call("create_project", {
      name: "Shop",
      area: "dev",
      color: "rose",
      agent: "codex",
      target_date: "in 2 weeks",
    }),
  ).toBe("Created project Shop (id shop) · Dev · target 2026-03-19 (Thu) · color Rose · agent Codex.");
  expect(
    await call("create_project", {
      name: "Launch",
      area: "dev",
      starts_after: "shop",
      start_date: "2026-04-01",
    }),
  ).toBe("Created project Launch (id launch) · Dev · starts after Shop.");
  await call("create_tasks", {
    project: "shop",
    tasks: [{ title: "Stock" }, { title: "Till" }, { title: "Sign", status: "done" }],
  });
  await expectRefusals([
    ["create_project", { name: "", area: "dev" }, "A project needs a name."],
    [
      "create_project",
      { name: "App", area: "dev", folder: "/none" },
      "Can't use the folder /none: That folder doesn't exist.",
    ],
    [
      "update_project",
      { project: "shop", starts_after: "launch" },
      "Shop can't start after Launch: they would wait for each other.",
    ],
    [
      "update_project",
      { project: "shop", starts_after: "shop" },
      "Shop can't start after Shop: they would wait for each other.",
    ],
    ["delete_project", { project: "" }, 'No project matches "". Projects: Shop (shop), Launch (launch).'],
    [
      "delete_project",
      { project: "h" },
      '"h" matches several projects: Shop (shop), Launch (launch). Use the id.',
    ],
  ]);
  expect(
    await call("update_project", {
      project: "shop",
      area: "work",
      color: "Area",
      agent: null,
      target_date: "",
    }),
  ).toBe("Updated Shop (id shop) · Work.");
  expect(await call("get_project", { project: "sho" })).toBe(`\
Shop (id shop) · Work · 2 open of 3 · 33% done

Started 2026-03-05 (Thu)

Todo:
- DEV-1 · Todo · Stock · Shop
- DEV-2 · Todo · Till · Shop

(1 done or canceled tasks hidden)

Next ready task: DEV-1 · Stock`);
  expect(await call("delete_project", { project: "shop" })).toBe(
    "Deleted project Shop. 3 tasks stay in Work.",
  );
  expect(await call("delete_area", { area: "dev" })).toBe(
    "Deleted area Dev. Deleted its projects: Launch. 0 tasks moved to the Inbox.",
  );
  expect((await store.listTasks()).map(({ areaId }) => areaId)).toEqual(["work", "work", "work"]);
});

test("a project's tasks are put in order, and wait for each other", async () => {
  const { call, expectRefusals } = await startDay();
  await call("create_project", { name: "Shop", area: "dev" });
  await call("create_tasks", { project: "shop", tasks: ["One", "Two", "Three"].map((title) => ({ title })) });
  await call("create_task", { title: "Loose" });
  expect(await call("reorder_tasks", { project: "shop", order: ["dev-3", "DEV-3"] })).toBe(
    "New order in Shop:\n1. DEV-3 · Three\n2. DEV-1 · One\n3. DEV-2 · Two",
  );
  const orders = [["DEV-1"], ["DEV-3", "DEV-2"]];
  await Promise.all(orders.map((order) => call("reorder_tasks", { project: "shop", order })));
  expect((await store.listTasks({ projectId: "shop" })).map(({ sortOrder }) => sortOrder)).toEqual([1, 2, 3]);
  expect(await call("connect_tasks", { from: "DEV-1", to: "DEV-3" })).toBe("DEV-3 waits for DEV-1.");
  await call("connect_tasks", { from: "DEV-2", to: "DEV-1" });
  await expectRefusals([
    ["reorder_tasks", { project: "shop", order: ["DEV-1", "INB-1"] }, "INB-1 is not a task in Shop."],
    [
      "connect_tasks",
      { from: "DEV-3", to: "DEV-2" },
      "DEV-3 already waits for DEV-2, so this would make a loop.",
    ],
    ["connect_tasks", { from: "DEV-3", to: "DEV-3" }, "A task can't wait for itself."],
    ["connect_tasks", { from: "INB-1", to: "DEV-1" }, "Both tasks have to be in the same project."],
    ["disconnect_tasks", { from: "DEV-3", to: "DEV-1" }, "DEV-1 doesn't wait for DEV-3."],
  ]);
  expect(await call("get_next_task", { project: "shop" })).toMatch(/^DEV-2 · Two\n/);
  await call("disconnect_tasks", { from: "DEV-1", to: "DEV-3" });
  expect(await call("get_next_task", { project: "shop" })).toMatch(/^DEV-3 · Three\n/);
  await call("bulk_update_tasks", { tasks: ["DEV-1", "DEV-2", "DEV-3"], status: "in_progress" });
  expect(await call("get_next_task", { project: "shop" })).toBe("Nothing in Shop is ready right now.");
});
