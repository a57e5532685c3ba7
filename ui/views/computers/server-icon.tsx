import glyphs from "./server-glyphs.json" with { type: "json" };
import { serverIcon } from "./server-names.ts";

/** The sign of a known MCP server or connector, or the first letter of another's name. Loaded with its drawings only where they are shown. */
export default function McpServerIcon({ name, size = 14 }: { name: string; size?: number }) {
  const icon = serverIcon(name);
  if ("key" in icon) {
    return (
      <svg aria-hidden="true" width={size} height={size} viewBox="0 0 24 24" fill="currentColor">
        <path d={glyphs[icon.key as keyof typeof glyphs]} />
      </svg>
    );
  }
  return (
    <span
      aria-hidden="true"
      className="grid place-items-center rounded-[3px] border border-current leading-none"
      style={{ width: size, height: size, fontSize: Math.round(0.6 * size) }}
    >
      {icon.letter}
    </span>
  );
}
