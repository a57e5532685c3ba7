import type { Contents } from "./shell.ts";

/** In milliseconds. A page that crashes sooner would do so for ever. */
const LONG_ENOUGH = 60_000;

/** A page whose process is gone stays blank until it loads anew. */
export function reloadAfterCrash(page: Contents): void {
  let reloadedAt = -Infinity;
  page.on("render-process-gone", () => {
    if (performance.now() - reloadedAt < LONG_ENOUGH) return;
    reloadedAt = performance.now();
    // The shell is still busy with its end.
    setImmediate(() => {
      if (!page.isDestroyed()) page.reload();
    });
  });
}
