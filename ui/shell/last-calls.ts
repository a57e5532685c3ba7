"use client";

import { useEffect } from "react";
import { refusedLastCalls } from "../actions.ts";
import { useAction } from "./action.ts";
import { sendLeftTexts } from "./kept-fields.ts";

/** Saves what the page before couldn't, since the planner had been updated. */
export function LastCalls(): null {
  const { run } = useAction();
  useEffect(() => {
    for (const send of refusedLastCalls()) run(send);
    sendLeftTexts(run);
  }, [run]);
  return null;
}
