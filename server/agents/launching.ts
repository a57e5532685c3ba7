/* not translated */
import { localOrigin } from "../process/address.ts";
import { agentEnv } from "./process.ts";

// What the agents are started with in common.

/** Where the session's hooks tell what happens. */
export const hookBase = (sessionId: string) => `${localOrigin()}/api/sessions/${sessionId}`;

/** Whether the version is at least this one; null when it can't be read. */
export function isAtLeast(wanted: readonly number[], given: string | undefined): boolean | null {
  const version = given?.split(/[.+-]/, wanted.length).map(Number);
  if (!version || version.length < wanted.length || version.some(Number.isNaN)) return null;
  const differs = wanted.findIndex((part, at) => part !== version[at]);
  return differs < 0 || version[differs]! > wanted[differs]!;
}

/** The variables by which a user has set up an agent's telemetry. */
export const TELEMETRY_VAR =
  /^(CLAUDE_CODE_ENABLE_TELEMETRY|OTEL_METRICS_EXPORTER|OTEL_EXPORTER_OTLP_(METRICS_)?(ENDPOINT|HEADERS|PROTOCOL))$/;

export const telemetryInEnv = () =>
  Object.entries(agentEnv()).some(([name, value]) => value && TELEMETRY_VAR.test(name));

export const telemetryEnv = (token: string) => ({
  OTEL_EXPORTER_OTLP_METRICS_HEADERS: `Authorization=Bearer ${token}`,
  OTEL_EXPORTER_OTLP_METRICS_TEMPORALITY_PREFERENCE: "delta",
  OTEL_METRIC_EXPORT_INTERVAL: "30000",
});
