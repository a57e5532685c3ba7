/** What an agent's request to sign in brings from outside: its id, and the address to which a browser is sent back. */

export const isRequestId = (value: unknown): value is string =>
  typeof value === "string" && /^[\w-]{1,200}$/.test(value);

const read = (address: unknown): URL | null => (typeof address === "string" ? URL.parse(address) : null);

/** Pages that would run or show something in our own name. */
const BLOCKED = ["javascript:", "data:", "vbscript:", "file:", "blob:"];

export function mayFollow(address: unknown): address is string {
  const url = read(address);
  return url !== null && !BLOCKED.includes(url.protocol);
}

/** Whether the agent waits on the computer where the browser is. */
export function isLoopbackCallback(address: unknown): boolean {
  const url = read(address);
  return (
    url !== null &&
    ["http:", "https:"].includes(url.protocol) &&
    !url.username &&
    !url.password &&
    ["localhost", "127.0.0.1", "[::1]"].includes(url.hostname)
  );
}

/** Whether it is the address that the agent registered. What is handed over stands in the query. */
export function isRegistered(address: unknown, registered: unknown): address is string {
  const [one, other] = [read(address), read(registered)];
  if (!one || !other || !mayFollow(address)) return false;
  return one.protocol === other.protocol && one.host === other.host && one.pathname === other.pathname;
}

/** What people recognize it by: the host, or the name of another app; null when it is no address. */
export function returnPlace(address: unknown): string | null {
  const url = read(address);
  return url && (url.host || url.protocol.slice(0, -1));
}
