import type { Area, Project } from "./types.ts";

/** The colours offered for areas and projects. */
export const PALETTE = /* not translated */ [
  { name: "Blue", value: "#6A8DC3" },
  { name: "Teal", value: "#68AAB9" },
  { name: "Green", value: "#70B192" },
  { name: "Olive", value: "#9EAC6B" },
  { name: "Sand", value: "#C8A565" },
  { name: "Clay", value: "#C88765" },
  { name: "Rose", value: "#B97C97" },
  { name: "Violet", value: "#9485C0" },
  { name: "Mauve", value: "#9E83B7" },
  { name: "Gray", value: "#8E8E95" },
] as const;

/** Plans made with the first, paler palette hold its colours: each has one in `PALETTE` that replaces it. */
export const EARLIER_PALETTE: Readonly<Record<string, string>> = {
  "#7D93B5": "#6A8DC3",
  "#7AA3AD": "#68AAB9",
  "#7FA894": "#70B192",
  "#9AA37A": "#9EAC6B",
  "#B8A27A": "#C8A565",
  "#B88F7A": "#C88765",
  "#B08A9B": "#B97C97",
  "#9C93B8": "#9485C0",
  "#A08FB0": "#9E83B7",
};

/** The first colour nobody uses yet; once all are used, they go round again. */
export function nextColor(inUse: readonly (string | null)[]): string {
  const used = new Set(inUse.map((color) => color?.toUpperCase()));
  const free = PALETTE.find(({ value }) => !used.has(value));
  return (free ?? PALETTE[inUse.length % PALETTE.length]!).value;
}

export function renewColor(color: string): string {
  return EARLIER_PALETTE[color.toUpperCase()] ?? color;
}

export function projectColor(project: Pick<Project, "color" | "areaId">, areas: readonly Area[]): string {
  return project.color ?? areas.find((area) => area.id === project.areaId)?.color ?? "#85858C";
}
