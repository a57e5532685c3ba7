/** Runs once, before the server answers its first request. */
export async function register(): Promise<void> {
  // The framework compiles this file for a second runtime too, one without Node.
  if (process.env.NEXT_RUNTIME === "nodejs") {
    const { start } = await import("./start.ts");
    start();
  }
}
