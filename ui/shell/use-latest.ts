import { type RefObject, useLayoutEffect, useRef } from "react";

/** What is drawn by now, for a drag that goes on while agents change the plan. */
export function useLatest<Value>(value: Value): RefObject<Value> {
  const latest = useRef(value);
  useLayoutEffect(() => {
    latest.current = value;
  });
  return latest;
}
