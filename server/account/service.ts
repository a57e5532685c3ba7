/** The cloud service. Its product addresses end in `.example`, which reaches nobody, until the service exists. */
export const supabaseConfig = () => ({
  // The dashboard also shows it as that of the row interface, and people leave out its beginning.
  url: (process.env.SUPABASE_URL?.trim() || "https://cloud.tavrenly.example")
    .replace(/^(?!https?:\/\/)/i, "https://")
    .replace(/\/+(rest\/v1\/*)?$/, ""),
  key: process.env.SUPABASE_PUBLISHABLE_KEY || "publishable-key",
});

/** Where the hosted app answers, without a final "/". */
export function cloudOrigin(): string {
  const { OMBRISK_PUBLIC_ORIGIN, OMBRISK_CLOUD_ORIGIN } = process.env;
  const set = OMBRISK_PUBLIC_ORIGIN?.trim() || OMBRISK_CLOUD_ORIGIN?.trim();
  return (set || "https://app.tavrenly.example").replace(/\/+$/, "");
}

const reachesNobody = (address: string) => new URL(address).hostname.endsWith(".example");

/** Whether there is a hosted app, and a service to sign in to: those of the product don't exist yet. */
export const hasHost = () => !reachesNobody(cloudOrigin());
export const hasService = () => !reachesNobody(supabaseConfig().url);

/** The hosted MCP endpoint, to which a signed-in desktop connects its agents. */
export const cloudMcpUrl = () => `${cloudOrigin()}/api/mcp`;

/** Where an agent that isn't signed in learns how to. */
export const signInGuideUrl = () => `${cloudOrigin()}/.well-known/oauth-protected-resource/api/mcp`;
