import { vi } from "vitest";

/** Until the mocks are restored, the service's answers tell a time that is so many minutes ahead of this computer's. */
export function setServiceAhead(minutes: number): void {
  const send = globalThis.fetch;
  vi.spyOn(globalThis, "fetch").mockImplementation(async (...request) => {
    const { body, status } = await send(...request);
    const date = new Date(Date.now() + minutes * 60_000).toUTCString();
    return new Response(body, { status, headers: { date } });
  });
}
