"use client";

import { useLayoutEffect, useRef, useState } from "react";
import type { TaskToRun } from "../../server/app/data/task-to-run.ts";
import { AGENT_LABEL } from "../../server/domain/agents.ts";
import { isAnswers } from "../../server/domain/sessions.ts";
import type { ActionResult, Agent, Device, Surface } from "../../server/domain/types.ts";
import { actions, NO_ANSWER } from "../actions.ts";
import { useAction } from "../shell/action.ts";
import { useClock } from "../shell/clock.tsx";
import { Dialog } from "../shell/dialog.tsx";
import { type RunSheetRequest, useShellEvent } from "../shell/events.ts";
import { Icon } from "../shell/icons.tsx";
import { useUnsentTexts } from "../shell/kept-fields.ts";
import { takeTexts } from "../shell/kept-text.ts";
import { useTranslation } from "../shell/language.tsx";
import { noteSentRequest } from "../shell/live-state.ts";
import { Button, IconButton, toast } from "../shell/ui.tsx";
import { AnswerBox, replyElsewhere } from "./answer-forms.tsx";
import { useExecution, useOtherComputers, useSignsOfLife } from "./execution.tsx";
import { CodeLine, useCode } from "./run-code.tsx";
import { ComputerFacts } from "./run-computer.tsx";
import { type Asked, inOrder, openingOf, runPlan, whyFixed, wordsOf } from "./run-plan.ts";
import { AgentQuestion, Option, PlaceQuestion, Question } from "./run-questions.tsx";

/** The computer that was last chosen for a start, as long as the window stays. */
let lastUsed: string | null = null;

/** Opens the run sheet whenever work belongs on another computer: one in the planner's layout. */
export function RemoteStart() {
  const computers = useOtherComputers();
  const turn = useRef(0);
  const [open, setOpen] = useState<{ turn: number; asked: Asked } | null>(null);
  useShellEvent("tavrenly:remote-start", async (request) => {
    const own = ++turn.current;
    const response = await fetch(`/api/tasks/${request.taskId}/run`).catch(() => null);
    const task: TaskToRun | null | undefined = response?.ok ? await response.json() : undefined;
    if (own !== turn.current) return;
    if (task === undefined) toast(NO_ANSWER, "error");
    else setOpen({ turn: own, asked: { request, task } });
  });
  if (!open) return null;
  // What a closed sheet was still sending mustn't close the next one.
  const close = () => setOpen((shown) => (shown === open ? null : shown));
  return <RunSheet key={open.turn} asked={open.asked} computers={computers} onClose={close} />;
}

type ChangesRequest = Extract<RunSheetRequest, { sessionId: string }>;

/** Under this name changes and answers are kept until they are sent. */
const fieldOf = ({ sessionId, text = "" }: ChangesRequest) =>
  replyElsewhere(sessionId, isAnswers(text) ? "answers" : "changes");

const LIFE_OF_REQUEST = 600_000;

type SheetProps = { asked: Asked; computers: Device[]; onClose: () => void };

function RunSheet({ asked, computers, onClose }: SheetProps) {
  const t = useTranslation();
  const { run } = useAction();
  const { request, task } = asked;
  const isStart = request.kind === "start";
  const now = useClock(10_000);
  const { readAt } = useExecution();
  useSignsOfLife();
  const [opening] = useState(() => openingOf(asked, computers, lastUsed, readAt));
  const [isFinePointer] = useState(() => matchMedia("(pointer: fine)").matches);
  const [deviceId, setDeviceId] = useState(opening.deviceId);
  const [agent, setAgent] = useState(request.agent);
  const [place, setPlace] = useState(isStart ? (request.surface ?? null) : null);
  const reply = request.kind === "changes" ? request : null;
  const [[text = ""], write] = useUnsentTexts(reply ? [fieldOf(reply)] : [], [reply?.text ?? ""]);
  const [busy, setBusy] = useState<"sending" | "starting" | null>(null);
  const [failure, setFailure] = useState<string | null>(null);

  const { isFixed } = opening;
  const listed = inOrder(computers, opening.order);
  const computer = listed.find(({ id }) => id === deviceId) ?? null;
  const plan = runPlan(asked, { isFixed, computer, agent, surface: place }, listed, readAt, t);
  const words = wordsOf(request, computer, text, t);
  const code = useCode(computer?.remoteCode !== false, now);
  const canSend =
    plan.isReady && !busy && code.isComplete && (request.kind !== "changes" || text.trim() !== "");

  const codeField = useRef<HTMLInputElement>(null);
  const alert = useRef<HTMLParagraphElement>(null);
  useLayoutEffect(() => {
    if (request.kind === "resume" && isFinePointer) codeField.current?.focus();
  }, [request.kind, isFinePointer]);
  useLayoutEffect(() => {
    if (!failure) return;
    alert.current?.scrollIntoView({ block: "nearest" });
    if (code.isForced && isFinePointer) codeField.current?.focus();
  }, [failure, code.isForced, isFinePointer]);

  /** Does one thing at a time. A failure stays in the sheet, with all that was chosen. */
  function attempt(how: "sending" | "starting", act: () => Promise<ActionResult>, done: string) {
    setBusy(how);
    setFailure(null);
    run(async () => {
      const answer = await act().catch(
        (reason): ActionResult => ({
          ok: false,
          error: reason instanceof Error ? reason.message : undefined,
        }),
      );
      setBusy(null);
      if (!answer.ok) {
        if (answer.needCode) code.force();
        setFailure(answer.error || t("That didn't go through. Try again."));
        return;
      }
      onClose();
      return { message: answer.message || done };
    });
  }

  function submit() {
    if (!canSend || !computer || !agent) return;
    const ask = async () => {
      const answer = await sendTo(computer, agent, plan.surface);
      if (answer.ok) noteSent(answer, computer, agent);
      return answer;
    };
    attempt("sending", ask, t("Sent to {0}", [computer.name]));
  }

  function sendTo(to: Device, doer: Agent, surface: Surface | null): Promise<ActionResult> {
    if (request.kind === "start") {
      return actions.requestSessionAction(request.taskId, doer, to.id, code.sent, surface);
    }
    return request.kind === "resume"
      ? actions.requestResumeAction(request.sessionId, code.sent, request.to)
      : actions.requestChangesRemoteAction(request.sessionId, text, code.sent);
  }

  function noteSent({ requestId }: ActionResult, to: Device, doer: Agent) {
    if (!isFixed) lastUsed = to.id;
    if (request.kind === "changes") takeTexts(fieldOf(request));
    if (!requestId) return;
    noteSentRequest({
      id: requestId,
      kind: request.kind,
      taskId: request.taskId,
      agent: doer,
      taskKey: task?.key ?? null,
      taskTitle: task?.title ?? null,
      targetSessionId: isStart ? null : request.sessionId,
      sessionId: null,
      deviceId: to.id,
      deviceName: to.name,
      status: "pending",
      note: null,
      createdAt: new Date().toISOString(),
      expiresAt: new Date(Date.now() + LIFE_OF_REQUEST).toISOString(),
      decidedAt: null,
    });
  }

  const needs = (isStart && task?.needs) || [];
  const facts = (shown: Device) => <ComputerFacts {...{ agent, needs }} now={readAt} computer={shown} />;
  return (
    <Dialog
      label={words.title}
      width={560}
      className="max-md:top-auto max-md:bottom-0 max-md:w-full! max-md:max-w-none max-md:rounded-b-none"
      onClose={onClose}
    >
      <form
        className="flex min-h-0 flex-1 flex-col"
        onSubmit={(event) => {
          event.preventDefault();
          submit();
        }}
      >
        <header className="flex items-start gap-3 px-5 pt-4 pb-3">
          <div className="min-w-0 flex-1">
            <h2 className="font-medium text-fg text-view">{words.title}</h2>
            <p className="mt-0.5 truncate text-control text-mut">
              {task ? (
                <>
                  <span className="key">{task.key}</span> {task.title}
                </>
              ) : (
                t("This task")
              )}
              {!isStart && ` · ${t(AGENT_LABEL[request.agent])}`}
            </p>
          </div>
          <IconButton label={t("Close")} onClick={onClose}>
            <Icon name="x" />
          </IconButton>
        </header>
        <div className="grid min-h-0 flex-1 grid-cols-1 gap-5 overflow-y-auto px-5 pb-5">
          {request.kind === "changes" && (
            <AnswerBox
              label={t("What should change")}
              placeholder={t("Be as specific as you'd be with a colleague.")}
              className="min-h-28"
              maxLength={20_000}
              text={text}
              write={(typed) => write(0, typed)}
              send={submit}
              // The first Escape only leaves what was written.
              cancel={() => (text.trim() ? (document.activeElement as HTMLElement).blur() : onClose())}
              autoFocus={isFinePointer}
            />
          )}
          {isFixed
            ? computer && (
                <section>
                  <h3 className="section-head mt-0 mb-1.5">{t("Computer")}</h3>
                  <div className="rounded-card border border-line2 px-3.5 py-2.5">{facts(computer)}</div>
                  <p className="mt-2 text-control text-mut">{whyFixed(asked, computer, t)}</p>
                </section>
              )
            : listed.length > 0 && (
                <Question title={t("Computer")}>
                  {(group) =>
                    listed.map((one) => (
                      <Option
                        key={one.id}
                        group={group}
                        label={one.name}
                        isChosen={one === computer}
                        disabled={one.remoteStart === "off"}
                        onChoose={() => setDeviceId(one.id)}
                      >
                        {facts(one)}
                      </Option>
                    ))
                  }
                </Question>
              )}
          {plan.blocked && <p className="text-control text-fg2">{plan.blocked}</p>}
          {isStart && !plan.blocked && (
            <>
              <AgentQuestion agent={agent} task={task} onChoose={setAgent} />
              {agent && (
                <PlaceQuestion
                  {...{ agent, computer, task }}
                  chosen={plan.surface}
                  isAutomatic={request.surface === null}
                  onChoose={setPlace}
                />
              )}
            </>
          )}
          {plan.notes.length > 0 && (
            <ul className="grid gap-1.5 text-control text-mut">
              {plan.notes.map(({ icon, text }) => (
                <li key={text} className="flex gap-2">
                  <Icon name={icon} size={14} className="mt-0.75" />
                  <span className="min-w-0">{text}</span>
                </li>
              ))}
            </ul>
          )}
          {plan.isOpen && <CodeLine code={code} field={codeField} computer={computer} />}
          {failure && (
            <p ref={alert} role="alert" className="text-control text-danger">
              {t.generated(failure)}
            </p>
          )}
        </div>
        <footer className="dialog-foot flex-wrap justify-end">
          <Button variant="ghost" onClick={onClose}>
            {t("Cancel")}
          </Button>
          {isStart && request.missingHere && (
            <Button
              disabled={busy !== null}
              onClick={() =>
                attempt(
                  "starting",
                  // What suits the other computer's programs needn't suit this one's.
                  () => actions.startSessionAction(request.taskId, agent, place, true),
                  t("Session started"),
                )
              }
            >
              {busy === "starting" ? t("Starting…") : t("Start here anyway")}
            </Button>
          )}
          {!plan.blocked && (
            <Button type="submit" variant="primary" disabled={!canSend}>
              {busy === "sending" ? t("Sending…") : words.send}
            </Button>
          )}
        </footer>
      </form>
    </Dialog>
  );
}
