import { matches } from "./json.ts";

/**
 * A repository's identity is its remote's host and path, in lower case, with "#" and the sub-folder for a folder
 * below its top. Every clone has the same one, whatever its folder is called.
 */
const IDENTITY = /^[a-z0-9][a-z0-9.-]*(\/[a-z0-9._~-]+)+(#[a-z0-9._ ~-]+(\/[a-z0-9._ ~-]+)*)?$/;

const SCHEMES = ["https:", "http:", "ssh:", "git:", "git+ssh:", "ssh+git:"];

export function repoOf(value: unknown): string | null {
  return matches(value, IDENTITY) && value.length <= 300 ? value : null;
}

/** The URL of the remote "origin" in a git configuration file, else of the first remote that has one. */
export function remoteUrlOf(config: string): string | null {
  const urls = new Map<string, string>();
  let remote: string | undefined;
  for (const line of config.split(/\r?\n/)) {
    const header = /^\s*\[\s*([^\s"\]]+)(?:\s*"((?:[^"\\]|\\.)*)")?\s*\]/.exec(line);
    if (header) {
      remote = header[1]!.toLowerCase() === "remote" ? header[2] : undefined;
      continue;
    }
    const url = /^\s*url\s*=(.*)$/i.exec(line)?.[1]?.trim();
    if (url && remote !== undefined && !urls.has(remote)) urls.set(remote, url.replace(/^"(.*)"$/, "$1"));
  }
  return urls.get("origin") ?? urls.values().next().value ?? null;
}

export function identityOfUrl(remoteUrl: string): string | null {
  const remote = placeOf(remoteUrl.trim());
  if (!remote) return null;
  const path = remote.path.replace(/^\/+|(?<!\/)\/+$/g, "").replace(/\.git$/i, "");
  const host = remote.host.toLowerCase().replace(/^www\./, "");
  return repoOf(`${host}/${path}`.toLowerCase().replace(/#.*$/s, ""));
}

function placeOf(url: string): { host: string; path: string } | null {
  if (/^[a-z][a-z0-9+.-]*:\/\//i.test(url)) {
    try {
      const { protocol, hostname, pathname } = new URL(url);
      return SCHEMES.includes(protocol) ? { host: hostname, path: decodeURIComponent(pathname) } : null;
    } catch {
      return null;
    }
  }
  // One letter before the colon is a Windows drive.
  const short = /^(?:[^@/\s]+@)?([^:/\s]{2,}):(?!\/\/)(.+)$/.exec(url);
  return short && { host: short[1]!, path: short[2]! };
}

/** The web page of a repository identity, `host/path` or `host/path#sub-folder`. */
export function repoLink(identity: string | null | undefined): { label: string; url: string } | null {
  if (!identity) return null;
  const [repository = "", ...rest] = identity.split("#");
  const folder = rest.join("#");
  if (!/^[a-z0-9][a-z0-9.-]*(\/[a-z0-9._~-]+)+$/.test(repository)) return null;
  const url = `https://${repository}`;
  // Other hosts have other addresses for a folder.
  if (!folder || !repository.startsWith("github.com/")) return { label: repository, url };
  return {
    label: repository,
    url: `${url}/tree/HEAD/${folder.split("/").map(encodeURIComponent).join("/")}`,
  };
}
