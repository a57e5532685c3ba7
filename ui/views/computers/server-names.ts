import { connectorName } from "./words.ts";

/** By the name of its drawing in `simple-icons`: what else a server or connector is called. */
export const MCP_SERVER_ICONS: Record<string, readonly string[]> = {
  gmail: [],
  googlecalendar: ["gcal", "calendar"],
  googledrive: ["drive", "gdrive"],
  googledocs: [],
  googlesheets: [],
  googlechrome: ["chrome", "chromedevtools", "claudeinchrome"],
  googlegemini: ["gemini"],
  github: ["gh"],
  gitlab: ["glab"],
  supabase: [],
  linear: [],
  figma: [],
  notion: [],
  stripe: [],
  vercel: [],
  sentry: [],
  jira: [],
  confluence: [],
  atlassian: [],
  postgresql: ["postgres", "pg"],
  docker: [],
  obsidian: [],
  blender: [],
  hubspot: [],
  asana: [],
  cloudflare: [],
  netlify: [],
  zapier: [],
  airtable: [],
  todoist: [],
  dropbox: [],
  anthropic: [],
  claude: [],
  huggingface: ["hf"],
  mongodb: ["mongo"],
  redis: [],
  mysql: [],
  sqlite: [],
  firebase: [],
  npm: [],
  icons8: [],
  spotify: [],
  discord: [],
  telegram: [],
  whatsapp: [],
  trello: [],
  miro: [],
  shopify: [],
  wordpress: [],
  webflow: [],
  framer: [],
  posthog: [],
  grafana: [],
  datadog: [],
  elevenlabs: [],
  youtube: [],
  reddit: [],
  zoom: [],
  resend: [],
  nodedotjs: ["nodejs", "node"],
  clickup: [],
  intercom: [],
  perplexity: [],
  brave: [],
  mlflow: [],
  kubernetes: ["k8s", "kubectl"],
  terraform: [],
  googlecloud: ["gcp"],
  cursor: [],
  python: [],
};

const KEYS = new Map(
  Object.entries(MCP_SERVER_ICONS).flatMap(([key, others]) => [key, ...others].map((name) => [name, key])),
);

/** The longest first: "googlecalendar-work" is no Google Cloud. */
const BEGINNINGS = [...KEYS.keys()].filter((name) => name.length >= 4).sort((a, b) => b.length - a.length);

/** The drawing for a server or connector by its name, or else the letter that stands for it. */
export function serverIcon(name: string): { key: string } | { letter: string } {
  const plain = connectorName(name)
    .toLowerCase()
    .replace(/[^a-z0-9]/g, "");
  const stripped = plain.replace(/^mcp/, "").replace(/(mcpserver|mcp|server)$/, "");
  const beginning = BEGINNINGS.find((known) => stripped.startsWith(known));
  const key = KEYS.get(plain) ?? KEYS.get(stripped) ?? (beginning && KEYS.get(beginning));
  return key ? { key } : { letter: plain.charAt(0).toUpperCase() || "?" };
}
