import { codexEnvProblem, NO_CLOUD } from "../../domain/agents.ts";
import { amountOf, readJson, recordOf, recordsOf } from "../../domain/json.ts";
import { cut, safeText } from "../../domain/text.ts";
import type { CloudTasks } from "../driver.ts";
import { execLine, runCommand } from "../process.ts";

const TASK_LINK = /https:\/\/chatgpt\.com\/codex\/tasks\/[\w-]+/;

export const page = "https://chatgpt.com/codex";

export const tasks: CloudTasks = {
  async areKnown(tool) {
    const { stderr } = await execLine(`${tool} cloud --help`, { timeout: 15_000 });
    return !lacksCommand(stderr);
  },
  problem(project) {
    const environment = project?.codexEnv?.trim();
    if (!environment) {
      return `Pick the Codex cloud environment ${project?.name ?? "this task"} runs in first: its label from chatgpt.com/codex/settings/environments.`;
    }
    const problem = codexEnvProblem(environment);
    return problem && `The Codex cloud environment can't go on a command line. ${problem}`;
  },
  isLink: (url): url is string => url !== null && TASK_LINK.exec(url)?.[0] === url,
  async send(tool, input, cwd, project) {
    const environment = project!.codexEnv!.trim();
    const line = `${tool} cloud exec --env "${environment}" -`;
    const { code, stdout, stderr } = await execLine(line, { cwd, input, timeout: 120_000 });
    const url = TASK_LINK.exec(stdout)?.[0];
    if (code === 0 && url) {
      return { url, started: `Codex cloud took it on in the ${safeText(environment, 100)} environment` };
    }
    const lastLine = (output: string) => output.trim().split("\n").at(-1);
    const said = lacksCommand(stderr) ? NO_CLOUD : lastLine(stderr) || lastLine(stdout);
    return { url, problem: said || `codex cloud exec stopped (${code})` };
  },
  async look(tool) {
    const listed = await runCommand(`${tool} cloud list --json --limit 20`, 60_000);
    const tasks = recordsOf(recordOf(readJson(listed))?.tasks);
    return (link) => {
      const task = tasks.find(({ url, id }) => url === link || (id && link.endsWith(`/${id}`)));
      if (task?.status === "error") return { problem: "Codex cloud couldn't finish it" };
      const isReady = task?.status === "ready" || task?.status === "applied";
      return isReady ? { summary: summaryOf(task) } : null;
    };
  },
};

/** What Codex says to a command that it doesn't know. */
const lacksCommand = (errors: string) => errors.includes("unrecognized subcommand");

function summaryOf({ title, summary }: Record<string, unknown>): string {
  const { files_changed, lines_added, lines_removed } = recordOf(summary) ?? {};
  const [files, added, removed] = [files_changed, lines_added, lines_removed].map((count) =>
    amountOf(count, Number.MAX_SAFE_INTEGER),
  );
  const name = typeof title === "string" ? cut(title, 300) : "";
  if (!files) return name ? `Codex cloud finished: ${name}` : "Codex cloud finished";
  if (!name) {
    return files === 1
      ? `Codex cloud finished, +${added} −${removed} in 1 file`
      : `Codex cloud finished, +${added} −${removed} in ${files} files`;
  }
  return files === 1
    ? `Codex cloud finished: ${name}, +${added} −${removed} in 1 file`
    : `Codex cloud finished: ${name}, +${added} −${removed} in ${files} files`;
}
