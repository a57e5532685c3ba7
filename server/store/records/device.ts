import { AGENTS, extrasOf, forAgents, loginOf, NO_AGENT_TOOLS } from "../../domain/agents.ts";
import { appVersionOk, cleanDeviceName } from "../../domain/computers.ts";
import { recordOf } from "../../domain/json.ts";
import { modelCatalogOf } from "../../domain/models.ts";
import { otherSessionsOf } from "../../domain/sessions.ts";
import type { Agent, AgentTools, Device, McpLink } from "../../domain/types.ts";
import type { DeviceRowPatch } from "../contract.ts";
import type { Columns, Table } from "./table.ts";

export const DEVICES: Table<Device> = {
  name: "devices",
  columns: {
    id: "id",
    name: "name",
    platform: "platform",
    remoteStart: "remote_start",
    remoteCode: "remote_code",
    agents: "agents",
    createdAt: "created_at",
    lastSeenAt: "last_seen_at",
    checkedAt: "checked_at",
    revokedAt: "revoked_at",
    isDefault: "is_default",
    appVersion: "app_version",
    otherSessions: "other_sessions",
  },
  forms: { remoteCode: "flag", agents: "json", isDefault: "flag", otherSessions: "json" },
};

export const deviceOf = (row: Device): Device => ({
  ...row,
  remoteCode: row.remoteCode !== false,
  agents: forAgents((agent) => toolsOf(row.agents?.[agent])),
  isDefault: row.isDefault === true,
  otherSessions: otherSessionsOf(row.otherSessions),
});

const LINKS: unknown[] = ["connected", "old", "cloud", "elsewhere"] satisfies McpLink[];

/** What another computer reported of an agent. */
function toolsOf(value: unknown): AgentTools {
  const report = recordOf(value);
  if (!report) return NO_AGENT_TOOLS;
  const versionOf = (program: unknown) => {
    const { version } = recordOf(program) ?? {};
    return typeof version === "string" ? version : null;
  };
  const version = versionOf(report.cli);
  const [models, extras] = [modelCatalogOf(report.models), extrasOf(report.extras)];
  return {
    cli: version === null ? null : cliOf(version, recordOf(report.cli)?.cloud),
    app: recordOf(report.app) && { version: versionOf(report.app) },
    mcp: LINKS.includes(report.mcp) ? (report.mcp as McpLink) : "missing",
    login: loginOf(report.login),
    ...(models && { models }),
    ...(extras && { extras }),
  };
}

const cliOf = (version: string, cloud: unknown): AgentTools["cli"] => ({
  version,
  ...(cloud === false && { cloud }),
});

const DEVICE_AGENTS_MAX_BYTES = 60_000;

/** The report of this computer's agents. What takes too much room for the account is left out, the longest lists first. */
export function reportedTools(tools: Record<Agent, AgentTools>): Columns {
  const reportOf = (longest: number, withModels = true) =>
    Object.fromEntries(
      AGENTS.map((agent) => {
        const { cli, app, mcp, login, models, extras } = tools[agent];
        const catalog = modelCatalogOf(models);
        const report = {
          cli: cli && cliOf(cli.version, cli.cloud),
          app,
          mcp,
          login: loginOf(login),
          models: withModels || !catalog ? catalog : { ...catalog, available: false, models: [] },
          extras: longest > 0 ? extrasOf(extras, longest) : undefined,
        };
        return [agent, report];
      }),
    );
  const fits = (report: Columns) => Buffer.byteLength(JSON.stringify(report)) <= DEVICE_AGENTS_MAX_BYTES;
  return [12, 6, 3, 0].map((longest) => reportOf(longest)).find(fits) ?? reportOf(0, false);
}

export function deviceChange(patch: DeviceRowPatch): Columns {
  const { name, remoteStart, remoteCode, appVersion, otherSessions } = patch;
  const cleanName = cleanDeviceName(name ?? "");
  return {
    ...(cleanName && { name: cleanName }),
    ...(remoteStart && { remote_start: remoteStart }),
    ...(typeof remoteCode === "boolean" && { remote_code: remoteCode }),
    ...(appVersion && appVersionOk(appVersion) && { app_version: appVersion }),
    ...(otherSessions && { other_sessions: otherSessionsOf(otherSessions) }),
  };
}
