import { execFileSync } from "node:child_process";
import { delimiter, join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { checkThisDevice } from "../agents/tools.ts";
import { updateDevice } from "../device/config.ts";
import type { Agent, Surface } from "../domain/types.ts";
import type { TaskInput } from "../store/contract.ts";
import { store } from "../store/facade.ts";
import { agentsComputer } from "./agents-computer.testing.ts";
import { startSession } from "./launch.ts";
import { closeSession } from "./lifecycle.ts";
import { cloudPrompt } from "./material.ts";
import { resumeSession } from "./resume.ts";

let computer: ReturnType<typeof agentsComputer>;
let projectId: string;
let folder: string;

beforeEach(async () => {
  computer = agentsComputer();
  updateDevice({ name: "Desk" });
  folder = join(computer.write("my app/README.md", ""), "..");
  const [area] = await store.listAreas();
  projectId = (await store.createProject({ name: "App", areaId: area!.id, folder })).id;
});

async function start(agent: Agent, surface: Surface, input: Partial<TaskInput> = {}) {
  const task = await store.createTask({ title: "Tidy up", projectId, ...input });
  const result = await startSession(task.id, { agent, surface, reason: "you" });
  return { task, result, session: (await store.latestSession(task.id))! };
}

test("an agent's desktop app opens with the first message for the user to send", async () => {
  const { task, result, session } = await start("claude", "desktop");
  expect(result).toMatchObject({
    ok: true,
    message: `Opened ${task.key} in the Claude app. Press Enter or select Send there to start.`,
    session: { status: "starting", cliSessionId: null },
  });
  const [, link] = (await computer.start("rundll32")).args;
  expect(link).toContain(`claude://code/new?folder=${encodeURIComponent(folder).replaceAll("%20", "+")}&q=`);
  expect(link).toContain(`session+${session.id}`);
  expect(await computer.events(session.id)).toEqual([
    "opened: Opened in the Claude app on Desk (you started it here). Send the first message there to start.",
    expect.stringMatching(/^send_prompt: Send the prepared first message in the Claude app/),
  ]);
  expect(await resumeSession(session.id)).toMatchObject({ ok: true, message: "Opened in the Claude app" });
  expect((await computer.start("rundll32", 2)).args[1]).toBe("claude://code/needs-input");
});

test("Codex cloud takes a task of a repository into its project's environment, or says why not", async () => {
  const refusal = async () => {
    const { result, session } = await start("codex", "cloud");
    return [result.ok ? "" : result.error, session];
  };
  expect(await refusal()).toEqual([
    "Pick the Codex cloud environment App runs in first: its label from chatgpt.com/codex/settings/environments.",
    null,
  ]);
  await store.updateProject(projectId, { codexEnv: "web" });
  expect(await refusal()).toEqual([expect.stringContaining("works on a git repository"), null]);

  execFileSync("git", ["init", "-q", folder]);
  const url = "https://chatgpt.com/codex/tasks/task_1";
  computer.write("codex-cloud.json", { output: `Sent\n${url}?x=1` });
  const sent = await start("codex", "cloud");
  expect(sent.result).toMatchObject({ ok: true, message: `Sending ${sent.task.key} to Codex cloud` });
  await expect.poll(() => store.getSession(sent.session.id)).toMatchObject({ status: "running", url });
  await expect
    .poll(() => computer.events(sent.session.id))
    .toEqual([
      "sending: Sending it to Codex cloud: you started it here",
      "started: Codex cloud took it on in the web environment",
    ]);
  expect((await computer.start("codex")).args).toEqual(["cloud", "exec", "--env", "web", "-"]);

  const path = process.env.PATH;
  const isClosed = join(computer.folder, "closed");
  const slow = computer.program("slow/codex", `until [ -e '${isClosed}' ]; do sleep 0.05; done; echo ${url}`);
  vi.stubEnv("PATH", [join(slow, ".."), path].join(delimiter));
  const closed = await start("codex", "cloud");
  await closeSession(closed.session.id);
  computer.write("closed", "");
  await expect.poll(() => store.getSession(closed.session.id)).toMatchObject({ status: "closed", url });
  expect((await computer.events(closed.session.id)).at(-1)).toBe("closed: You closed the session");
  vi.stubEnv("PATH", path);

  // A link alone is no success.
  computer.write("codex-cloud.json", { output: url, error: "Trying\nNo such environment\n", code: 1 });
  const failed = await start("codex", "cloud");
  await expect
    .poll(() => store.getSession(failed.session.id))
    .toMatchObject({ status: "failed", url: null, note: "No such environment" });

  computer.write("codex.json", { cloud: false });
  const tooNew = await start("codex", "cloud");
  const note = "This version of Codex can't start sessions in Codex cloud.";
  await expect.poll(() => store.getSession(tooNew.session.id)).toMatchObject({ status: "failed", note });
  await checkThisDevice("http://127.0.0.1/api/mcp");
  expect(await refusal()).toEqual([note, null]);
});

test("Claude Code on the web gets the task through a terminal", async () => {
  execFileSync("git", ["init", "-q", folder]);
  const { task, result, session } = await start("claude", "cloud", { title: 'Say "hi" & go' });
  expect(result).toMatchObject({
    ok: true,
    message: `Sending ${task.key} to Claude Code on the web. The terminal shows its link.`,
    session: {
      status: "running",
      url: "https://claude.ai/code",
      branch: `agent/${task.key.toLowerCase()}`,
    },
  });
  const { args, env } = await computer.start("claude");
  expect(args).toEqual([
    "--cloud",
    expect.stringMatching(`^Task ${task.key}: Say hi go Work on a new branch`),
  ]);
  expect(env.OMBRISK_TOKEN).toBeUndefined();
  for (const [count, target] of [null, "terminal" as const].entries()) {
    await resumeSession(session.id, target);
    expect((await computer.start("claude", count + 2)).args).toEqual(["--teleport"]);
  }
});

test("an agent in the cloud gets all there is to know about its task", async () => {
  const { id } = await store.createTask({
    title: "Tidy up",
    description: " All of it.\n",
    doneWhen: ["Clean"],
    subtasks: ["One", "Two"],
  });
  const { subtasks } = (await store.getTask(id))!;
  await store.setSubtaskDone(subtasks[1]!.id, true);
  expect(cloudPrompt((await store.getTask(id))!)).toBe(
    [
      "Task INB-1: Tidy up",
      "All of it.",
      "Done when:\n- Clean",
      "Sub-tasks:\n- [ ] One\n- [x] Two",
      "Work on a new branch named agent/inb-1 and open a pull request when it's ready for review. This task comes from Tavrenly, which you can't reach from here, so don't look for its tools.",
    ].join("\n\n"),
  );
});
