const STRETCH = 4;

let began = 0;

/**
 * Waits when the caller has kept the server busy for some milliseconds. A long walk through folders awaits it at
 * each step: files are read at once, which costs a tenth of reading them one by one in the background, and pages
 * are answered in between.
 */
export async function breathe(): Promise<void> {
  if (performance.now() - began < STRETCH) return;
  await new Promise((resolve) => setTimeout(resolve, STRETCH));
  began = performance.now();
}
