/**
 * Several of these computers may run on one machine, and the app's server has the same port on each. There it is then
 * another one, which neither the app nor its pages notice.
 */
const ADDRESS = "127.0.0.1:4319";
const port = process.env.TAVRENLY_STAND_IN_PORT;
const ownAddress = port ? `127.0.0.1:${port}` : ADDRESS;

/** For the browser's command line. */
export const ADDRESSES = `--host-resolver-rules=MAP ${ADDRESS} ${ownAddress}`;

export function mapAddresses(): void {
  const { fetch } = globalThis;
  globalThis.fetch = (address, request) => fetch(String(address).replace(ADDRESS, ownAddress), request);
}
