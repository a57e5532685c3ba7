/** The cloud service. Its product addresses end in `.example`, which reaches nobody, until the service exists. */
export const supabaseConfig = () => ({
  url: process.env.SUPABASE_URL || "https://cloud.tavrenly.example",
  key: process.env.SUPABASE_PUBLISHABLE_KEY || "publishable-key",
});

/** Where the hosted app answers, without a final "/". */
export function cloudOrigin(): string {
  const { OMBRISK_PUBLIC_ORIGIN, OMBRISK_CLOUD_ORIGIN } = process.env;
  return (OMBRISK_PUBLIC_ORIGIN || OMBRISK_CLOUD_ORIGIN || "https://app.tavrenly.example").replace(
    /\/+$/,
    "",
  );
}

/** The hosted MCP endpoint, to which a signed-in desktop connects its agents. */
export const cloudMcpUrl = () => `${cloudOrigin()}/api/mcp`;
