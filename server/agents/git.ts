import { mkdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { dataDir } from "../device/data-dir.ts";
import { safeStat } from "../device/folders.ts";
import { readForeign } from "../device/foreign-files.ts";
import { randomId } from "../device/random-id.ts";
import { gitFolders } from "../device/repository.ts";
import { agentEnv, isProgramMissing, type Output, outputOf } from "./process.ts";

// Whoever wrote a folder's files wrote its git settings too, an agent that may do little else among them: no program
// that they name may ever run.

/** The user's own settings must not change what git prints, nor make it run another program. */
const SETTINGS = [
  "core.fsmonitor=false",
  "core.hooksPath=/dev/null",
  "core.quotePath=false",
  "color.ui=false",
  "log.showSignature=false",
  "diff.noprefix=false",
  "diff.mnemonicPrefix=false",
  "diff.relative=false",
];

/** Unset for the child: they would point git to another working copy, or to another program. */
const POINTERS = {
  GIT_DIR: undefined,
  GIT_COMMON_DIR: undefined,
  GIT_WORK_TREE: undefined,
  GIT_INDEX_FILE: undefined,
  GIT_OBJECT_DIRECTORY: undefined,
  GIT_EXTERNAL_DIFF: undefined,
};

type Options = { most?: number; settings?: readonly string[]; env?: Record<string, string> };

/**
 * What a git command prints in a folder; `cut` when it is only the beginning, of `most` bytes and a little more.
 * It fails when the command does; `isProgramMissing` tells a computer without git from that.
 */
export function git(
  folder: string,
  args: readonly string[],
  { most = 4_194_304, settings = [], env }: Options = {},
): Promise<Output> {
  const set = [...SETTINGS, ...settings].flatMap((setting) => ["-c", setting]);
  return outputOf(
    { program: "git", args: ["--no-pager", ...set, ...args] },
    {
      cwd: folder,
      timeout: 20_000,
      most,
      env: {
        ...agentEnv(),
        ...POINTERS,
        // A partial clone would fetch what it lacks, through whatever program its settings name.
        GIT_ALLOW_PROTOCOL: "none",
        // Git still starts itself for that, and now and then fails for its early end; newer versions needn't.
        GIT_NO_LAZY_FETCH: "1",
        GIT_OPTIONAL_LOCKS: "0",
        GIT_TERMINAL_PROMPT: "0",
        GIT_PAGER: "cat",
        PAGER: "cat",
        ...env,
      },
    },
  );
}

/** What git prints in the folder, or null when the command fails. Only a computer without git is an error. */
export async function askGit(folder: string, ...args: string[]): Promise<string | null> {
  try {
    return (await git(folder, args)).output;
  } catch (failure) {
    if (isProgramMissing(failure)) throw failure;
    return null;
  }
}

const DIFF = [
  "diff",
  "--no-ext-diff",
  "--no-textconv",
  "--no-color",
  "-M",
  "--submodule=short",
  "--ignore-submodules=dirty",
];

/** The settings that say how files and their names are read. */
const READING =
  "^(core\\.(autocrlf|eol|filemode|symlinks|ignorecase|precomposeunicode|longpaths|trustctime|checkstat)|extensions\\.objectformat)$";

const MOST_INDEX = 2 ** 28;

/** In bytes. Git takes minutes to tell the lines of two texts apart that are much larger. */
export const LARGEST_COMPARED = 10 * 2 ** 20;

/** Compares what is in the folder with a commit, given by its hash. `without` has paths in the working copy. */
export type Compare = (
  commit: string,
  options: readonly string[],
  limits?: { most?: number; without?: readonly string[] },
) => Promise<Output>;

/**
 * A filter, by which git reads a file, may have any name, and an agent at work can add one after a look. So files are
 * compared without the repository's settings: for git they lie in an empty folder of ours. The user's own filters,
 * which stand elsewhere, count. The list of files is a copy, as git would write it and lock out the agent's own git.
 */
export async function comparing<T>(
  folder: string,
  root: string,
  work: (compare: Compare) => Promise<T>,
): Promise<T> {
  const repository = gitFolders(root);
  if (!repository) throw new Error(`${root} has lost its repository.`);
  const reading = ((await askGit(folder, "config", "--null", "--get-regexp", READING)) ?? "")
    .split("\0")
    .filter(Boolean)
    .map((setting) => setting.replace("\n", "="));
  const format = reading.findLast((setting) => setting.startsWith("extensions.objectformat="))?.split("=")[1];

  const place = join(dataDir(), `comparison-${randomId()}.${process.pid}.tmp`);
  try {
    mkdirSync(join(place, "refs"), { recursive: true, mode: 0o700 });
    if (format === "sha256") {
      const config = "[core]\nrepositoryFormatVersion = 1\n[extensions]\nobjectFormat = sha256\n";
      writeFileSync(join(place, "config"), config);
    }
    copyIndex(join(repository.own, "index"), join(place, "index"));
    const env = {
      GIT_DIR: repository.own,
      GIT_COMMON_DIR: place,
      GIT_OBJECT_DIRECTORY: join(repository.shared, "objects"),
      GIT_WORK_TREE: root,
      GIT_INDEX_FILE: join(place, "index"),
    };
    const settings = [
      ...reading.filter((setting) => setting.startsWith("core.")),
      `core.bigFileThreshold=${LARGEST_COMPARED}`,
    ];
    return await work((commit, options, { most, without = [] } = {}) => {
      const paths = [".", ...without.map((path) => `:(exclude,top,literal)${path}`)];
      return git(folder, [...DIFF, ...options, commit, "--", ...paths], { most, settings, env });
    });
  } finally {
    rmSync(place, { recursive: true, force: true });
  }
}

function copyIndex(index: string, copy: string): void {
  const changed = safeStat(index)?.mtimeMs;
  // Before the first file is added there is none.
  if (changed === undefined) return;
  const content = readForeign(index, MOST_INDEX);
  if (!content) throw new Error(`${index} can't be read.`);
  writeFileSync(copy, content, { mode: 0o600 });
  // Git looks into files that changed after their list was written: the copy mustn't seem newer than it is.
  const second = Math.floor(changed / 1000);
  utimesSync(copy, second, second);
}
