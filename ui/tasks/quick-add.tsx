"use client";

import { useEffect, useState } from "react";
import type { Area, Project } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useExecution } from "../sessions/execution.tsx";
import { orElse, useAction } from "../shell/action.ts";
import { useKeyDown, useShellEvent } from "../shell/events.ts";
import { addOnce, newReceipt } from "../shell/kept-text.ts";
import { useTranslation } from "../shell/language.tsx";
import { isPageCovered, isWriting } from "../shell/layers.ts";
import { pageMeant } from "../shell/refresh.ts";
import { prepareEditor } from "./markdown-editor.tsx";
import { quickAddProject } from "./open.ts";
import { prepareParser } from "./parser.ts";
import { QuickAddDialog } from "./quick-add-dialog.tsx";
import { useDrafts } from "./quick-add-drafts.ts";
import { activityOf, type Draft, defaultsOfPage, taskOf, type Values } from "./quick-add-values.ts";

type QuickAddProps = { areas: readonly Area[]; projects: readonly Project[] };

/** Turns a typed line into a task or an activity: one in the planner's layout. */
export function QuickAdd({ areas, projects }: QuickAddProps) {
  const t = useTranslation();
  const { run, pending } = useAction();
  const [createMore, setCreateMore] = useState(false);
  const { draft, change, open, close, next, giveBack } = useDrafts();
  const { desktop } = useExecution();

  const openOnPage = () => {
    const { pathname, search } = pageMeant();
    const isHere = pathname === location.pathname;
    // The Roadmap's address names its project before that is shown.
    const shown = isHere ? quickAddProject() : new URLSearchParams(search).get("p");
    open(defaultsOfPage(pathname, areas, projects, shown));
  };
  useShellEvent("ombrisk:new", (defaults) => (defaults ? open(defaults) : openOnPage()));

  useKeyDown((event) => {
    if (event.key.toLowerCase() !== "c" || event.ctrlKey || event.metaKey || event.altKey) return;
    if (isWriting(event.target) || isPageCovered() || event.defaultPrevented) return;
    event.preventDefault();
    openOnPage();
  });

  useEffect(() => {
    const whenIdle = window.requestIdleCallback ?? setTimeout;
    // A phone's line is too slow for an editor that may never be opened.
    const wanted = desktop ? [prepareParser, prepareEditor] : [prepareParser];
    // What doesn't load now is asked for again when it is needed.
    for (const prepare of wanted) whenIdle(() => prepare().catch(console.error));
  }, [desktop]);

  async function send({ mode, description }: Draft, values: Values) {
    if (mode === "activity") {
      const answer = await actions.createEventAction(activityOf(values));
      return { message: t("Added {0} to the calendar", [values.title]), ...answer };
    }
    const answer = await actions.createTaskAction(taskOf(values, description));
    return { message: t("Created {0}", [answer.key ?? ""]), ...answer };
  }

  if (!draft) return null;
  return (
    <QuickAddDialog
      {...{ areas, projects, draft, change, createMore, setCreateMore }}
      creating={pending}
      onCreate={(values) => {
        const { receipt = newReceipt() } = draft;
        run(() =>
          orElse(
            values().then((settled) => addOnce(receipt, () => send(draft, settled))),
            () => giveBack({ ...draft, receipt }),
          ),
        );
        if (createMore) next();
        else close();
      }}
      onClose={close}
    />
  );
}
