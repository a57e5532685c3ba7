const MANIFEST = {
  name: "Tavrenly",
  short_name: "Tavrenly",
  start_url: "/today",
  display: "standalone",
  background_color: "#111111",
  theme_color: "#111111",
  icons: [{ src: "/brand/tavrenly-emblem.png", sizes: "512x512", type: "image/png", purpose: "any" }],
};

/** With it a browser installs the planner as an app. */
export function GET(): Response {
  const headers = {
    "Content-Type": "application/manifest+json",
    "Cache-Control": "public, max-age=0, must-revalidate",
  };
  return Response.json(MANIFEST, { headers });
}
