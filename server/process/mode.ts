export type Mode = "desktop" | "web";

/** Where this server runs: on its user's computer, or as the hosted service. */
export const MODE: Mode = process.env.OMBRISK_MODE === "web" ? "web" : "desktop";
