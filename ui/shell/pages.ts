import type { IconName } from "./icons.tsx";

/** The pages that the frame leads to by name. */
export const PAGES = {
  "/today": { name: "Today", icon: "sun" },
  "/inbox": { name: "Inbox", icon: "inbox" },
  "/upcoming": { name: "Upcoming", icon: "clock" },
  "/calendar": { name: "Calendar", icon: "calendar" },
  "/calendar/week": { name: "Week", icon: "calendar" },
  "/timeline": { name: "Timeline", icon: "timeline" },
  "/projects": { name: "Projects", icon: "box" },
  "/roadmap": { name: "Roadmap", icon: "roadmap" },
  "/sessions": { name: "Sessions", icon: "terminal" },
  "/settings/computers": { name: "Computers", icon: "laptop" },
  "/settings": { name: "Settings", icon: "settings" },
} as const satisfies Record<string, { name: string; icon: IconName }>;

const pages = (...hrefs: (keyof typeof PAGES)[]) => hrefs.map((href) => ({ href, ...PAGES[href] }));

export const SIDEBAR_PAGES = pages(
  "/inbox",
  "/today",
  "/upcoming",
  "/calendar",
  "/timeline",
  "/projects",
  "/roadmap",
  "/sessions",
);

export const PALETTE_PAGES = pages(
  "/today",
  "/inbox",
  "/upcoming",
  "/calendar",
  "/calendar/week",
  "/timeline",
  "/roadmap",
  "/sessions",
  "/settings/computers",
  "/settings",
);
