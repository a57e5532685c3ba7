import { startTransition, useEffect, useState } from "react";

type LookUp<Found> = {
  version: number;
  /** The last answer, also while a newer one is on its way. */
  text?: string;
  found?: Found;
  answer: Promise<Found | null>;
};

type LookUps<Id, Found> = {
  /** A press asks already, so that what it opens is complete. Null when the server doesn't answer. */
  lookUp: (id: Id, version: number) => Promise<Found | null>;
  /** What is known of it, which may be older. */
  known: (id: Id) => Found | null;
};

const KEPT = 20;
const PAUSE = 2_000;

/**
 * What a page doesn't bring along, since it would outweigh the page: each thing is read when the user reaches for
 * it, and again with every version of the plan.
 */
export function lookUps<Id, Found>(addressOf: (id: Id) => string): LookUps<Id, Found> {
  const kept = new Map<Id, LookUp<Found>>();

  function lookUp(id: Id, version: number): Promise<Found | null> {
    const before = kept.get(id);
    if (before?.version === version) return before.answer;
    const now: LookUp<Found> = { ...before, version, answer: read() };
    kept.delete(id);
    kept.set(id, now);
    for (const oldest of kept.keys()) if (kept.size > KEPT) kept.delete(oldest);
    return now.answer;

    async function read(): Promise<Found | null> {
      const response = await fetch(addressOf(id)).catch(() => null);
      const text = response?.ok ? await response.text().catch(() => undefined) : undefined;
      if (text === undefined) {
        if (kept.get(id) === now) kept.delete(id);
        return null;
      }
      // While the text stays the same, so does what is drawn from it.
      if (text !== now.text) Object.assign(now, { text, found: JSON.parse(text) });
      return now.found ?? null;
    }
  }

  return { lookUp, known: (id) => kept.get(id)?.found ?? null };
}

/**
 * Asks until the server has answered: the plan may stay as it is for long. Gives an effect its end, after which no answer
 * is shown.
 */
export function untilAnswered<Found>(ask: () => Promise<Found | null>, show?: (found: Found) => void) {
  let current = true;
  let next: ReturnType<typeof setTimeout>;
  const askOn = async () => {
    const found = await ask();
    if (!current) return;
    if (found) show?.(found);
    else next = setTimeout(askOn, PAUSE);
  };
  askOn();
  return () => {
    current = false;
    clearTimeout(next);
  };
}

/** For a component that shows one thing as long as it stands. Until the answer is there, the one before holds. */
export function useFound<Id, Found>(
  { lookUp, known }: LookUps<Id, Found>,
  id: Id,
  version: number,
): Found | null {
  const [found, setFound] = useState(() => known(id));
  useEffect(() => {
    const show = (answer: Found) => startTransition(() => setFound(answer));
    return untilAnswered(() => lookUp(id, version), show);
  }, [lookUp, id, version]);
  return found;
}
