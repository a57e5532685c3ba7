import { DRIVERS } from "../agents/driver.ts";
import type { Count } from "../agents/heard.ts";
import { matches, recordOf, recordsOf } from "../domain/json.ts";
import type { Session } from "../domain/types.ts";
import { addTokens, NO_TOKENS, tokenTotal } from "../domain/usage.ts";
import { inTurn } from "../process/in-turn.ts";
import { store } from "../store/facade.ts";

// Agents export what they use as OpenTelemetry metrics, every half a minute what came in addition.

const CONVERSATION = /^[\w-]{1,64}$/;
const MODEL = /^[\w.:@/-]{1,80}$/;
const MOST_CONVERSATIONS = 20;
const MOST_MODELS = 5;

/** What one export adds to a conversation. */
type Use = Record<Count, number> & { models: Set<string> };

/** By conversation; null stands for the one that the session is known for. */
type Export = Map<string | null, Use>;

const METRICS = new Map(Object.values(DRIVERS).flatMap(({ hooks }) => Object.entries(hooks.metrics)));

/** Adds what an agent exported to what its session used. */
export async function recordUsage(sessionId: string, metrics: unknown, cli: string | null): Promise<void> {
  const found = readExport(metrics, cli);
  if (found.size > 0) await inTurn("usage", sessionId, () => addUsage(sessionId, found));
}

function readExport(metrics: unknown, cli: string | null): Export {
  const found: Export = new Map();
  for (const { resource, scopeMetrics } of recordsOf(recordOf(metrics)?.resourceMetrics, 16)) {
    const shared = attributesOf(recordOf(resource)?.attributes);
    for (const scope of recordsOf(scopeMetrics, 16)) {
      for (const metric of recordsOf(scope.metrics, 512)) readMetric(found, metric, shared, cli);
    }
  }
  for (const [conversation, use] of found) {
    use.input += Math.max(0, use.inputWithCache - use.cacheRead - use.cacheWrite);
    use.activeSeconds += use.activeMs / 1000;
    if (tokenTotal(use) + use.costUsd + use.activeSeconds === 0) found.delete(conversation);
  }
  return found;
}

function readMetric(
  found: Export,
  { name, sum, histogram }: Record<string, unknown>,
  shared: [string, string][],
  cli: string | null,
): void {
  const total = recordOf(sum);
  const data = total ?? recordOf(histogram);
  // A running total would count everything again with each export.
  const isDelta =
    data?.aggregationTemporality === 1 || data?.aggregationTemporality === "AGGREGATION_TEMPORALITY_DELTA";
  if (!isDelta) return;

  for (const point of recordsOf(data.dataPoints, 256)) {
    const value = Number(total ? (point.asDouble ?? point.asInt) : point.sum);
    if (!Number.isFinite(value) || value <= 0) continue;
    const attributes = new Map([...shared, ...attributesOf(point.attributes)]);
    const given = [`${name}`, ...[...attributes].map(([key, value]) => `${name} ${key}=${value}`)];
    const count = given.map((one) => METRICS.get(one)).find(Boolean);
    if (!count) continue;
    const named = attributes.get("session.id");
    const conversation = matches(named, CONVERSATION) ? named : cli;
    const use = found.get(conversation) ?? {
      ...NO_TOKENS,
      ...{ inputWithCache: 0, costUsd: 0, activeSeconds: 0, activeMs: 0 },
      models: new Set(),
    };
    use[count] += count === "costUsd" || count === "activeSeconds" ? value : Math.round(value);
    found.set(conversation, use);
    const model = attributes.get("model");
    if (matches(model, MODEL)) use.models.add(model);
  }
}

const attributesOf = (list: unknown): [string, string][] =>
  recordsOf(list, 64).flatMap(({ key, value }) => {
    const text = recordOf(value)?.stringValue;
    return typeof key === "string" && typeof text === "string" ? [[key, text]] : [];
  });

async function addUsage(sessionId: string, found: Export): Promise<void> {
  const session = await store.getSession(sessionId);
  if (!session) return;
  const { usage } = session;
  const conversations = new Map(Object.entries(usage?.conversations ?? {}));
  let { costUsd, activeSeconds, models } = usage ?? { costUsd: 0, activeSeconds: 0, models: [] as string[] };
  for (const [conversation, use] of found) {
    const key = conversation ?? ownConversation(session);
    const before = conversations.get(key);
    if (before || conversations.size < MOST_CONVERSATIONS) {
      conversations.set(key, addTokens(before ?? NO_TOKENS, use));
    }
    costUsd += use.costUsd;
    activeSeconds += use.activeSeconds;
    for (const model of use.models) models = [model, ...models.filter((other) => other !== model)];
  }
  await store.updateSession(sessionId, {
    usage: {
      conversations: Object.fromEntries(conversations),
      costUsd: Math.round(costUsd * 1e6) / 1e6,
      activeSeconds: Math.round(activeSeconds * 10) / 10,
      models: models.slice(0, MOST_MODELS),
      at: new Date().toISOString(),
    },
  });
}

/** A conversation that a session has left stays known as the session's by what it used, if only nothing. */
export const keepConversation = (sessionId: string, conversation: string): Promise<void> =>
  inTurn("usage", sessionId, async () => {
    const usage = (await store.getSession(sessionId))?.usage;
    const conversations = usage?.conversations ?? {};
    if (conversations[conversation]) return;
    await store.updateSession(sessionId, {
      usage: {
        ...{ costUsd: 0, activeSeconds: 0, models: [], ...usage },
        conversations: { ...conversations, [conversation]: NO_TOKENS },
        at: new Date().toISOString(),
      },
    });
  });

const ownConversation = ({ cliSessionId, agent }: Session) =>
  matches(cliSessionId, CONVERSATION) ? cliSessionId : agent;
