import { afterAll, vi } from "vitest";

/**
 * Unit tests share processes: starting one takes longer than most files. Each file still finds everything as new, as
 * it loads the modules again, with the values that a server process has once, and leaves its surroundings as they were.
 */
vi.resetModules();
for (const key of Object.getOwnPropertySymbols(globalThis)) {
  if (key.description?.startsWith("tavrenly.")) Reflect.deleteProperty(globalThis, key);
}

const env = { ...process.env };
const ends = process.listeners("exit");
afterAll(() => {
  // What would end with the server ends with the file.
  for (const end of process.listeners("exit").filter((end) => !ends.includes(end))) {
    end(0);
    process.off("exit", end);
  }
  vi.useRealTimers();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  for (const name in process.env) if (!(name in env)) delete process.env[name];
  Object.assign(process.env, env);
});
