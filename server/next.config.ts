import { randomUUID } from "node:crypto";
import { dirname } from "node:path";
import type { NextConfig } from "next";
import { PHASE_PRODUCTION_BUILD } from "next/constants.js";

const build = randomUUID();

const config = (phase: string): NextConfig => ({
  // What the desktop app carries of the server; the framework warns when it starts with this.
  output: phase === PHASE_PRODUCTION_BUILD ? "standalone" : undefined,
  // The pages draw with `ui/`, which lies beside this folder.
  turbopack: { root: dirname(import.meta.dirname) },
  outputFileTracingRoot: dirname(import.meta.dirname),
  serverExternalPackages: ["better-sqlite3"],
  typescript: { ignoreBuildErrors: true },
  images: { unoptimized: true },
  skipTrailingSlashRedirect: true,
  poweredByHeader: false,
  devIndicators: false,
  // A page asked for while the server starts again comes once it answers, not as the browser's error page.
  experimental: { useOffline: true },
  logging: {
    // Every open page asks for the state every few seconds. The address of a link that signs in is nobody else's.
    incomingRequests: { ignore: [/^\/api\/state/, /^\/auth\/callback/] },
    // Their arguments are passwords and codes.
    serverFunctions: false,
  },
  // Neither the type check nor the build looks into a folder whose name begins with a dot.
  rewrites: async () =>
    ["protected-resource", "authorization-server"].flatMap((document) =>
      ["", "/api/mcp"].map((resource) => ({
        source: `/.well-known/oauth-${document}${resource}`,
        destination: `/discovery/${document}`,
      })),
    ),
  // Written into the pages and the server alike, so that a page left open over an update is told apart.
  env: { TAVRENLY_BUILD: build },
});

export default config;
