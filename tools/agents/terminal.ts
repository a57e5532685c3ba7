import { execFileSync } from "node:child_process";
import { setTimeout } from "node:timers/promises";

const tmux = (...args: string[]) =>
  execFileSync("tmux", args, { encoding: "utf8", stdio: ["ignore", "pipe", "ignore"] }).trimEnd();

const known = new Set<string>();

/** A window of tmux, as the user before it sees and uses it. */
export class Terminal {
  /** The one that opened last. */
  static last: Terminal | null = null;

  readonly #id: string;

  private constructor(id: string) {
    this.#id = id;
    Terminal.last = this;
  }

  /** The next one that the planner opens, or that `open` has opened. */
  static async next(): Promise<Terminal> {
    for (let tries = 0; tries < 100; tries++) {
      const id = openWindows().find((id) => !known.has(id));
      if (id) {
        known.add(id);
        return new Terminal(id);
      }
      await setTimeout(100);
    }
    throw new Error("No terminal opened.");
  }

  /** One that the user opens without the planner, which has opened others before. */
  static open(folder: string, command: string): Promise<Terminal> {
    tmux("new-window", "-t", "=ombrisk:", "-c", folder, command);
    return Terminal.next();
  }

  shown(): string {
    try {
      return tmux("capture-pane", "-p", "-t", this.#id);
    } catch {
      return "";
    }
  }

  press(...keys: string[]): void {
    tmux("send-keys", "-t", this.#id, ...keys);
  }

  /** Ends whatever runs in it at once, so that it tells nobody. */
  kill(): void {
    process.kill(-Number(tmux("display-message", "-p", "-t", this.#id, "#{pane_pid}")), "SIGKILL");
  }

  /** Writes to the agent. What arrives in one go with its Enter would count as pasted. */
  async write(text: string): Promise<void> {
    tmux("send-keys", "-t", this.#id, "-l", text);
    await setTimeout(500);
    this.press("Enter");
  }
}

function openWindows(): string[] {
  try {
    return tmux("list-windows", "-t", "=ombrisk:", "-F", "#{window_id}").split("\n");
  } catch {
    return [];
  }
}
