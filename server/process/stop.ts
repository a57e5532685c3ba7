/**
 * Ends this process at once. An exit alone first waits for what the system is still at, which can take it minutes: a
 * drive that is gone, a name that nobody resolves.
 */
export function stop(): void {
  // The last listener: the others have closed what they hold.
  process.on("exit", () => {
    const isWaiting = process.getActiveResourcesInfo().some((name) => /^(FSReq|GetAddrInfo)/.test(name));
    if (isWaiting) process.kill(process.pid, "SIGKILL");
  });
  process.exit(0);
}
