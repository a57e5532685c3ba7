import type { Polish } from "./index.ts";

/** Pages load Polish only for those who read it. */
export const polish: Polish | null = null;
