import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

const MUCH = 100 * 2 ** 20;

/**
 * Node gives back what busy minutes took once it sees that little new is asked for, but it only looks as it collects
 * garbage: a server that rests may keep hundreds of megabytes for hours. `interval` is the time, in milliseconds, over
 * which the server has done next to nothing.
 */
export function giveBackMemory(interval = 20_000): void {
  const collect = collector();
  const { rss } = process.memoryUsage;
  let before = process.cpuUsage();
  let kept = rss();
  setInterval(() => {
    const { user, system } = process.cpuUsage(before);
    before = process.cpuUsage();
    const isResting = (user + system) / 1000 < interval / 50;
    const held = rss();
    kept = Math.min(kept, held);
    if (!isResting || held < kept + MUCH) return;
    // Any other flavor leaves the free memory with the process.
    collect?.({ type: "major", flavor: "last-resort", execution: "sync" });
    kept = rss();
  }, interval).unref();
}

/** The desktop app's program takes the flag only as it starts. */
function collector(): typeof gc {
  if (globalThis.gc || process.versions.electron) return globalThis.gc;
  setFlagsFromString("--expose-gc");
  return runInNewContext("gc");
}
