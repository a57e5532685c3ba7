"use client";

import { type Dispatch, type SetStateAction, useEffect, useEffectEvent, useMemo, useState } from "react";
import { AGENTS } from "../../server/domain/agents.ts";
import { dateOnly } from "../../server/domain/dates.ts";
import type { FoundWork } from "../../server/domain/found-work.ts";
import { listOf, type Translator } from "../../server/domain/translate.ts";
import type { Area } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { useNow } from "../shell/clock.tsx";
import { Dialog } from "../shell/dialog.tsx";
import { AgentIcon, AreaMark } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { isPageCovered, isWriting } from "../shell/layers.ts";
import { Button, Menu, toast } from "../shell/ui.tsx";
import { type Choices, type ImportPlan, importPlan, isNewWork, suggestedChoices } from "./import-choices.ts";
import { AreaRow, ProjectRow } from "./import-rows.tsx";

/** Offers once what was found on a new computer. */
export function ImportOffer({ areas }: { areas: readonly Area[] }) {
  const [isOver, setOver] = useState(false);
  return isOver ? null : <ImportProjects areas={areas} auto onClose={() => setOver(true)} />;
}

const HOME_OF_PROJECTS = /dev|code|project|build/i;

const NOTHING: FoundWork = { projects: [], areas: [] };

/** Nobody has read it sooner: in milliseconds. */
const READ_AFTER = 500;

type ImportProps = {
  areas: readonly Area[];
  /** It opens by itself: only when there is something to add, and never over what the user does. */
  auto?: boolean;
  onClose: () => void;
};

/** Makes the folders in which the user works into areas and projects. */
export function ImportProjects({ areas, auto = false, onClose }: ImportProps) {
  const t = useTranslation();
  const { run, pending } = useAction();
  const [found, setFound] = useState<FoundWork | null>(null);
  const [shownAt, setShownAt] = useState<number | null>(auto ? null : 0);
  const [choices, setChoices] = useState<Choices>(() => suggestedChoices(NOTHING));
  const [picked, setPicked] = useState<string>();

  const dismiss = () => {
    if (auto) actions.dismissImportAction().catch(() => {});
    onClose();
  };
  const show = useEffectEvent((work: FoundWork) => {
    if (auto && !isNewWork(work)) return dismiss();
    setFound(work);
    setChoices(suggestedChoices(work));
  });
  const fail = useEffectEvent((failure: Error) => {
    if (!auto) toast(failure.message, "error");
    onClose();
  });
  useEffect(() => {
    let isOpen = true;
    actions.findWorkAction().then(
      (work) => isOpen && show(work),
      (failure) => isOpen && fail(failure),
    );
    return () => {
      isOpen = false;
    };
  }, []);
  // It comes seconds after the page: an Escape or a letter meant for something else would answer it for good.
  const waits = found !== null && shownAt === null;
  useEffect(() => {
    if (!waits) return;
    const look = () => {
      if (!isPageCovered() && !isWriting(document.activeElement)) setShownAt(performance.now());
    };
    look();
    const timer = setInterval(look, 500);
    return () => clearInterval(timer);
  }, [waits]);

  const plan = useMemo(() => importPlan(found ?? NOTHING, choices), [found, choices]);
  if (shownAt === null || (auto && !found)) return null;

  const { counts, needsArea } = plan;
  // There may be none before the first import, which can make them and still be refused.
  const target =
    areas.find(({ id }) => id === picked) ??
    areas.find(({ name }) => HOME_OF_PROJECTS.test(name)) ??
    areas[0];
  const parts = (["area", "workspace", "project"] as const)
    .filter((noun) => counts[noun] > 0)
    .map((noun) => t.count(counts[noun], noun));
  const add = () =>
    run(async () => {
      const answer = await actions.importProjectsAction(plan.projects, target?.id ?? null, plan.areas);
      if (answer.ok) onClose();
      return answer;
    });

  const title = t("Bring your projects over");
  // A press that was on its way when it came was meant for the page, too.
  const close = () => performance.now() - shownAt > READ_AFTER && dismiss();
  return (
    <Dialog
      label={title}
      width={720}
      className="top-[9vh] max-h-[80vh]"
      onClose={close}
      staysOpen={Object.keys({ ...choices.projectNames, ...choices.areaNames }).length > 0}
    >
      <header className="px-5 pt-4 pb-3">
        <h2 className="flex items-center gap-2 font-medium text-fg text-view">
          {AGENTS.map((agent) => (
            <AgentIcon key={agent} agent={agent} />
          ))}
          {title}
        </h2>
        <p className="mt-1.5 text-pretty text-control text-mut">
          {found
            ? introduction(plan, t)
            : t("Looking through your folders, Claude Code and Codex on this computer…")}
        </p>
      </header>
      <div className="min-h-30 flex-1 overflow-y-auto border-line2 border-t px-3 py-2">
        {found && <FoundList {...{ found, plan, areas, choices, setChoices }} />}
      </div>
      <footer className="dialog-foot flex-wrap">
        {needsArea && (
          <>
            <span className="text-mut">{found?.areas.length ? t("Other projects to") : t("Add to")}</span>
            <Menu
              width={200}
              trigger={
                <Button className="max-w-50">
                  {target && <AreaMark area={target} />}
                  <span className="truncate">{target?.name ?? t("Pick an area")}</span>
                </Button>
              }
              items={areas.map((area) => ({
                value: area.id,
                label: area.name,
                icon: <AreaMark area={area} />,
              }))}
              onSelect={setPicked}
            />
          </>
        )}
        <span className="flex-1" />
        <Button variant="ghost" onClick={close}>
          {auto ? t("Not now") : t("Cancel")}
        </Button>
        <Button
          variant="primary"
          disabled={pending || parts.length === 0 || (needsArea && !target)}
          onClick={add}
        >
          {parts.length > 0 ? t("Add {0}", [listOf(parts, t)]) : t("Add projects")}
        </Button>
      </footer>
    </Dialog>
  );
}

function introduction({ isAnyOpen, joining }: ImportPlan, t: Translator): string {
  if (!isAnyOpen) {
    return t("Everything you work on with Claude Code and Codex on this computer is already here.");
  }
  const rule = t("A folder of repositories becomes an area, and the repositories in it its projects.");
  if (joining === 0) return rule;
  const known =
    joining === 1
      ? t("One is a project you already have: it gets its folder here.")
      : t("{0} are projects you already have: they get their folders here.", [joining]);
  return `${rule} ${known}`;
}

type ListProps = {
  found: FoundWork;
  plan: ImportPlan;
  areas: readonly Area[];
  choices: Choices;
  setChoices: Dispatch<SetStateAction<Choices>>;
};

function FoundList({ found, plan, areas, choices, setChoices }: ListProps) {
  const t = useTranslation();
  const today = dateOnly(useNow());
  const byHolder = Map.groupBy(plan.visible, ({ area }) =>
    found.areas.some(({ folder }) => folder === area) ? area : null,
  );
  const rows = (holder: string | null) =>
    (byHolder.get(holder) ?? []).map((project) => (
      <ProjectRow
        key={project.folder}
        isChosen={choices.projects.has(project.folder)}
        isOwn={choices.own.has(project.folder)}
        name={choices.projectNames[project.folder]}
        {...{ project, setChoices, today }}
      />
    ));
  const others = rows(null);
  return (
    <>
      {found.areas.map((area) => (
        <section key={area.folder} className="mb-2">
          <AreaRow
            becomes={plan.becomes(area)}
            isChosen={plan.isChosen(area)}
            name={choices.areaNames[area.folder]}
            {...{ area, areas, setChoices }}
          />
          <div className="ml-6">{rows(area.folder)}</div>
        </section>
      ))}
      {others.length > 0 && found.areas.length > 0 && (
        <h3 className="px-2 pt-2 pb-1 text-caption text-mut2">{t("Other folders")}</h3>
      )}
      {others}
    </>
  );
}
