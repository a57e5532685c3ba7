import { type MouseEvent, useCallback, useEffect, useState } from "react";
import { useLatest } from "./use-latest.ts";

type Click<Thing> = { x: number; y: number; at: number; thing: Thing | null };

/** A hand that rests moves the pointer by no more, in pixels. */
const REST = 4;

/** A finger doesn't rest. Only taps that follow each other this soon, in milliseconds, mean the same. */
const TAPS = 1_000;

/**
 * A click may take its thing away from under the pointer. Until the pointer moves, another click means the same thing,
 * whatever lies there by now: things are pressed with `press`, and `onClickCapture` belongs to what surrounds them.
 * `act` hears whether it is the second click of a double one.
 */
export function useSameSpot<Thing>(act: (thing: Thing, isDouble: boolean) => void) {
  const latest = useLatest(act);
  const [last, setLast] = useState<Click<Thing> | null>(null);

  useEffect(() => {
    if (!last) return;
    const listening = new AbortController();
    const forget = () => setLast(null);
    const onMove = ({ clientX, clientY }: PointerEvent) => {
      if (Math.hypot(clientX - last.x, clientY - last.y) > REST) forget();
    };
    window.addEventListener("pointermove", onMove, { signal: listening.signal });
    for (const name of ["wheel", "keydown"]) {
      window.addEventListener(name, forget, { signal: listening.signal, passive: true });
    }
    return () => listening.abort();
  }, [last]);

  const press = useCallback(
    (thing: Thing) => {
      setLast((click) => click && { ...click, thing });
      latest.current(thing, false);
    },
    [latest],
  );
  return {
    /** What was pressed where the pointer still rests. */
    pressed: last?.thing ?? null,
    press,
    onClickCapture(click: MouseEvent) {
      const { clientX: x, clientY: y, timeStamp: at, detail } = click;
      // A key clicks too, nowhere.
      if (detail === 0) return;
      const isTap = (click.nativeEvent as PointerEvent).pointerType === "touch";
      const isSame = last && Math.hypot(x - last.x, y - last.y) <= REST && !(isTap && at - last.at > TAPS);
      setLast({ x, y, at, thing: isSame ? last.thing : null });
      if (!isSame || !last.thing) return;
      click.stopPropagation();
      click.preventDefault();
      latest.current(last.thing, detail > 1);
    },
  };
}
