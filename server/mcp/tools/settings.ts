import { z } from "zod";
import { activeDevice } from "../../account/connection.ts";
import { cloudMcpUrl } from "../../account/service.ts";
import { agentCommandFor } from "../../device/config.ts";
import { AGENT_LABEL, AGENTS } from "../../domain/agents.ts";
import { terminalName } from "../../domain/computers.ts";
import type { RemoteStart, Settings } from "../../domain/types.ts";
import { mcpUrl } from "../../process/address.ts";
import { MODE } from "../../process/mode.ts";
import { store } from "../../store/facade.ts";
import { readTime } from "../readers.ts";
import { refuse } from "../refusal.ts";
import { defineTool } from "../registry.ts";

/** Work days count from 1 for Monday. */
const DAY_NAMES = ["mon", "tue", "wed", "thu", "fri", "sat", "sun"];

const daysText = ({ workDays }: Settings) => workDays.map((day) => DAY_NAMES[day - 1]).join(", ");

export const getSettings = defineTool({
  name: "get_settings",
  title: "Get settings",
  description:
    "Work hours and days the auto-planner uses, how agent sessions start on this computer, and the MCP address.",
  kind: "read",
  input: {},
  async handler() {
    const settings = await store.getSettings();
    const { workStart, workEnd, lunchStart, lunchEnd } = settings;
    return [
      `Work hours: ${workStart}–${workEnd} · Break: ${lunchStart}–${lunchEnd}`,
      `Work days: ${daysText(settings)}`,
      ...(MODE === "web"
        ? [
            "Sessions start on the user's computers, as each computer's Tavrenly desktop app says.",
            `MCP address: ${cloudMcpUrl()}`,
          ]
        : await computerLines()),
    ].join("\n");
  },
});

const REMOTE_START: Record<RemoteStart, string> = {
  off: "refused",
  ask: "wait for the user to allow them on this computer",
  auto: "start right away",
};

async function computerLines(): Promise<string[]> {
  const { terminal, remoteStart, remoteCode } = await activeDevice();
  const code = remoteCode ? ", asked with a two-factor code" : ", asked without a two-factor code";
  return [
    `Sessions on this computer open in: ${terminalName(terminal, process.platform)} · ${AGENTS.map((agent) => `${AGENT_LABEL[agent]} command: ${agentCommandFor(agent)}`).join(" · ")}`,
    `Sessions asked for over MCP wait for the user to allow them in Tavrenly. Requests from the web app or another computer: ${REMOTE_START[remoteStart]}${remoteStart === "off" ? "" : code}.`,
    `MCP address: ${mcpUrl()}`,
  ];
}

const time = z.string().describe("HH:mm").optional();

export const updateSettings = defineTool({
  name: "update_settings",
  title: "Update work hours",
  description: "Change the work hours, break and work days the auto-planner fills with focus blocks.",
  kind: "write",
  input: {
    work_start: time,
    work_end: time,
    break_start: time,
    break_end: time,
    work_days: z.array(z.string()).describe('Days like ["mon", "tue", "wed", "thu", "fri"]').optional(),
  },
  async handler({ work_days: days, ...times }) {
    const stored = await store.getSettings();
    const given = (field: keyof typeof times) => (times[field] ? readTime(field, times[field]) : undefined);
    const settings: Settings = {
      workStart: given("work_start") ?? stored.workStart,
      workEnd: given("work_end") ?? stored.workEnd,
      lunchStart: given("break_start") ?? stored.lunchStart,
      lunchEnd: given("break_end") ?? stored.lunchEnd,
      workDays: days ? readDays(days) : stored.workDays,
    };
    const { workStart, workEnd, lunchStart, lunchEnd } = settings;
    if (workStart >= workEnd) refuse("Work has to start before it ends.");
    if (lunchStart >= lunchEnd) refuse("The break has to start before it ends.");
    await store.setSettings(settings);
    return `Work hours ${workStart}–${workEnd}, break ${lunchStart}–${lunchEnd}, work days ${daysText(settings)}.`;
  },
});

function readDays(texts: readonly string[]): number[] {
  const days = texts.map((text) => {
    // "mon-fri" is more than a Monday.
    const [, start = ""] = /^([a-z]{3})[a-z]*\.?$/.exec(text.trim().toLowerCase()) ?? [];
    const day = DAY_NAMES.indexOf(start) + 1;
    return day || refuse(`Unknown day "${text}". Use mon, tue, wed, thu, fri, sat or sun.`);
  });
  return [...new Set(days)].sort();
}
