import type { MetadataRoute } from "next";

/** Lets a browser or phone install the hosted planner as an app. */
export default function manifest(): MetadataRoute.Manifest {
  return {
    name: "Tavrenly",
    short_name: "Tavrenly",
    start_url: "/today",
    display: "standalone",
    background_color: "#111111",
    theme_color: "#111111",
    icons: [{ src: "/brand/tavrenly-emblem.png", sizes: "512x512", type: "image/png", purpose: "any" }],
  };
}
