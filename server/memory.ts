import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

const MUCH = 100 * 2 ** 20;

/**
 * Node keeps what busy minutes took until it next collects garbage, which may be hours later. A server that rests
 * does so at once, and some seconds later Node gives the free memory back: `interval` is the time, in milliseconds,
 * over which the server has done next to nothing.
 */
export function giveBackMemory(interval = 20_000): void {
  const collect = collector();
  let before = process.cpuUsage();
  let kept = 0;
  setInterval(() => {
    const { user, system } = process.cpuUsage(before);
    before = process.cpuUsage();
    const isResting = (user + system) / 1000 < interval / 50;
    const held = process.memoryUsage().heapTotal;
    kept = Math.min(kept, held);
    if (!isResting || held < kept + MUCH) return;
    collect?.();
    // What is in use isn't looked through again and again.
    kept = held;
  }, interval).unref();
}

/** The desktop app's program takes the flag only as it starts. */
function collector(): typeof gc {
  if (globalThis.gc || process.versions.electron) return globalThis.gc;
  setFlagsFromString("--expose-gc");
  return runInNewContext("gc");
}
