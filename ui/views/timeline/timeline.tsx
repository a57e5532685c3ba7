"use client";

import { type CSSProperties, useCallback, useMemo, useRef, useState, useSyncExternalStore } from "react";
import type { TimelineData, TimelineFrame } from "../../../server/app/data/timeline.ts";
import { type DrawnTask, projectSums, runsById, taskSpans } from "../../../server/domain/spans.ts";
import type { TaskEdge } from "../../../server/domain/types.ts";
import { actions } from "../../actions.ts";
import { useAction, useOptimisticList } from "../../shell/action.ts";
import { useNow } from "../../shell/clock.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { useIsNarrow } from "../../shell/narrow.ts";
import { type Packed, pack } from "../../shell/packed.ts";
import { isDragging } from "../../shell/pointer-drag.ts";
import { usePacked } from "../../shell/use-packed.ts";
import { lookUpWork } from "../../tasks/task-work.ts";
import { useSelectedTask } from "../selected-task.tsx";
import { useTaskEdits } from "../task-edits.ts";
import { useWidth } from "../use-width.ts";
import { AxisHeader } from "./axis-header.tsx";
import { drawnDays } from "./axis-labels.ts";
import { Backdrop, LinkPreview, NowLine } from "./backdrop.tsx";
import { shiftedSpan, shiftText } from "./bar-drag.ts";
import { atEdge, barLayout } from "./bars.ts";
import { Dependencies } from "./dependencies.tsx";
import { ALL_LAYERS, TimelineHeader } from "./header.tsx";
import { GroupLine, TaskLine } from "./lines.tsx";
import { changedEdges } from "./links.ts";
import { LoadRow } from "./load-row.tsx";
import { GroupName, NamesColumn, TaskName } from "./names.tsx";
import { OpenTask } from "./open-task.tsx";
import { projectLayout } from "./project-bar.tsx";
import {
  type AreaRow,
  type Folding,
  type ProjectRow,
  type TaskRow,
  type TimelineRow,
  timelineRows,
} from "./rows.ts";
import { useAxis } from "./use-axis.ts";
import { startPan, useBarDrag, useLinkDrag } from "./use-drags.ts";

type TimelineProps = {
  frame: Packed<TimelineFrame>;
  data: Packed<TimelineData>;
  initialKey: string | null;
};

const NO_ROWS = pack<TimelineData>({
  tasks: [],
  sessions: [],
  others: { sums: [], ends: {} },
  edges: [],
  states: [],
  loads: {},
  dayMinutes: 0,
});

/** So far beyond the view rows are drawn, in pixels. */
const MARGIN = 200;

/** Everything there is on one axis of days. Bars are dragged to other days, and lines drawn from one to the next. */
export function Timeline({ frame, data, initialKey }: TimelineProps) {
  const t = useTranslation();
  const isNarrow = useIsNarrow();
  // The server doesn't know how wide the window is, so it draws no rows and needn't read them.
  const isDrawn = isNarrow !== null;
  const { named, ctx, ...opened } = usePacked(frame);
  const { from } = opened;
  const page = usePacked(isDrawn ? data : NO_ROWS);
  const { others, loads, dayMinutes } = page;
  const states = useMemo(() => new Map(page.tasks.map(({ id }, place) => [id, page.states[place]!])), [page]);
  const now = useNow();

  const { tasks, save } = useTaskEdits(page.tasks);
  const { run } = useAction();
  const [edges, showEdge] = useOptimisticList(page.edges, changedEdges);
  const known = useMemo<DrawnTask[]>(() => (named ? [...tasks, named] : tasks), [tasks, named]);
  const selection = useSelectedTask(known, initialKey);
  const reach = useCallback(({ id }: DrawnTask) => lookUpWork(id, ctx.version), [ctx.version]);

  const [layers, setLayers] = useState(ALL_LAYERS);
  const [folding, setFolding] = useState<Folding>(new Map());
  const [hover, setHover] = useState<{ rowId: string; day: number } | null>(null);
  const [top, setTop] = useState(0);
  const windowHeight = useWindowHeight();

  const [box, boxW] = useWidth(1184);
  // The open task may leave the view as little room as a narrow screen does.
  const isTight = isNarrow || boxW < 576;
  const namesW = isTight ? 148 : 260;
  const axis = useAxis({ ...opened, now, box, boxW, namesW, isDrawn });
  const { scale, scrollLeft, viewW, momentAt } = axis;
  const [first, end] = drawnDays(scrollLeft, viewW, scale);
  const cutDay = Math.floor(scrollLeft / scale.dayW);

  const { rows, height } = useMemo(() => {
    if (!isDrawn) return { rows: [], height: 0 };
    const sessions = runsById(page.sessions);
    const spans = taskSpans(tasks, sessions, edges, from, others.ends);
    const sums = projectSums(tasks, sessions, spans, others.sums);
    return timelineRows({ ...ctx, from, tasks, sessions, spans, sums }, folding, t);
  }, [isDrawn, page.sessions, tasks, edges, from, others, ctx, folding, t]);

  const [barDrag, dragBar] = useBarDrag({ box, momentAt, rows, from, save });
  const grid = useRef<HTMLDivElement>(null);
  const link = useCallback(
    (fromTaskId: number, toTaskId: number) =>
      run(() => {
        showEdge({ add: { id: -Date.now(), fromTaskId, toTaskId } });
        return actions.linkTasksAction(fromTaskId, toTaskId);
      }),
    [run, showEdge],
  );
  const [linkDrag, dragLink] = useLinkDrag({ box, grid, rows, edges, onLink: link });
  const unlink = useCallback(
    ({ id }: TaskEdge, first: TaskRow, waiting: TaskRow) =>
      run(
        () => {
          showEdge({ remove: id });
          return actions.deleteEdgeAction(id);
        },
        t("{0} no longer waits for {1}", [waiting.task.key, first.task.key]),
      ),
    [run, showEdge, t],
  );

  const shownRows = useMemo(() => {
    if (!barDrag) return rows;
    const { taskId, part, days } = barDrag;
    return rows.map((row) =>
      row.kind === "task" && row.task.id === taskId
        ? { ...row, span: shiftedSpan(row.span, part, days) }
        : row,
    );
  }, [rows, barDrag]);
  const rowsOfTasks = useMemo(
    () => new Map(shownRows.flatMap((row) => (row.kind === "task" ? [[row.task.id, row]] : []))),
    [shownRows],
  );
  const [above, below] = [top - MARGIN, top + windowHeight + MARGIN];
  const drawnRows = shownRows.filter((row) => row.y + row.h > above && row.y < below);
  const dragTextOf = (row: TaskRow) =>
    barDrag?.taskId === row.task.id ? shiftText(row.span, barDrag.part, from, t) : null;
  function wordsAtEdge(row: TimelineRow) {
    if (row.kind === "task") {
      const label = dragTextOf(row) ?? states.get(row.task.id)!.short;
      return atEdge(scrollLeft, barLayout(row, label, scale, layers.deadlines));
    }
    if (row.kind !== "proj" || !row.span) return null;
    return atEdge(scrollLeft, projectLayout({ ...row, span: row.span }, scale, t));
  }

  const hoverDay = useCallback((rowId: string, day: number | null) => {
    if (isDragging()) return;
    setHover((hover) => {
      if (day === null) return null;
      return hover?.rowId === rowId && hover.day === day ? hover : { rowId, day };
    });
  }, []);
  const fold = useCallback(
    ({ id, open }: AreaRow | ProjectRow) => setFolding((folding) => new Map(folding).set(id, !open)),
    [],
  );

  return (
    <div className="flex min-w-0 flex-1">
      <section className="view" aria-label={t("Timeline")}>
        <TimelineHeader axis={axis} layers={layers} onLayers={setLayers} isTight={isTight} />
        <div
          ref={box}
          data-tight={isTight || undefined}
          className="group/rows isolate [--row:var(--panel)] min-h-0 flex-1 select-none scroll-pt-11 overflow-auto"
          style={{ "--names": `${namesW}px` } as CSSProperties}
          onScroll={() => {
            setTop(box.current!.scrollTop);
            axis.onScroll();
          }}
          onScrollEnd={axis.onScrollEnd}
          onPointerDown={(press) => startPan(press, () => setHover(null))}
        >
          {isDrawn && (
            <div className="flex min-h-full flex-col" style={{ width: namesW + scale.gridW }}>
              <AxisHeader {...{ scale, first, end, scrollLeft }} hovered={hover?.day ?? null} />
              <div className="flex flex-1" style={{ minHeight: height }}>
                <NamesColumn>
                  {drawnRows.map((row) =>
                    row.kind === "task" ? (
                      <TaskName
                        key={row.id}
                        row={row}
                        isSelected={row.task.id === selection.opened?.task.id}
                        onReach={reach}
                        onPress={selection.toggle}
                      />
                    ) : (
                      <GroupName key={row.id} row={row} onFold={fold} />
                    ),
                  )}
                </NamesColumn>
                <div ref={grid} className="relative flex-1">
                  <Backdrop {...{ scale, first, end }} />
                  {drawnRows.map((row) =>
                    row.kind === "task" ? (
                      <TaskLine
                        key={row.id}
                        row={row}
                        state={states.get(row.task.id)!}
                        scale={scale}
                        layers={layers}
                        atEdge={wordsAtEdge(row)}
                        isSelected={row.task.id === selection.opened?.task.id}
                        dragText={dragTextOf(row)}
                        isLinkTarget={linkDrag?.target?.id === row.id && !linkDrag.problem}
                        onReach={reach}
                        onPress={selection.toggle}
                        onBarDrag={isNarrow ? undefined : dragBar}
                        onLinkDrag={isNarrow ? undefined : dragLink}
                      />
                    ) : (
                      <GroupLine
                        key={row.id}
                        row={row}
                        scale={scale}
                        atEdge={wordsAtEdge(row)}
                        hovered={hover?.rowId === row.id ? hover.day : null}
                        onHover={hoverDay}
                      >
                        {row.kind === "cap" && layers.blocks && (
                          <LoadRow
                            {...{ loads, dayMinutes, scale, first, end, cutDay }}
                            hasRoom={(cutDay + 1) * scale.dayW - scrollLeft >= Math.min(30, scale.dayW - 1)}
                          />
                        )}
                      </GroupLine>
                    ),
                  )}
                  <NowLine scale={scale} />
                  {layers.deps && layers.tasks && (
                    <Dependencies
                      edges={edges}
                      rows={rowsOfTasks}
                      top={above}
                      bottom={below}
                      scale={scale}
                      onRemove={unlink}
                    />
                  )}
                  {linkDrag && (
                    <LinkPreview
                      drag={linkDrag}
                      deadlines={layers.deadlines}
                      scale={scale}
                      viewEnd={scrollLeft + viewW}
                    />
                  )}
                </div>
              </div>
            </div>
          )}
        </div>
      </section>
      {selection.opened && (
        <OpenTask
          key={selection.opened.task.id}
          {...selection.opened}
          named={named}
          ctx={ctx}
          onClose={() => selection.select(null)}
        />
      )}
    </div>
  );
}

function listenResize(changed: () => void) {
  window.addEventListener("resize", changed);
  return () => window.removeEventListener("resize", changed);
}

const useWindowHeight = () =>
  useSyncExternalStore(
    listenResize,
    () => window.innerHeight,
    () => 0,
  );
