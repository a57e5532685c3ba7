import { useRouter } from "next/navigation";
import { useState } from "react";
import type { AttachableTask, OutsideSessionGroup } from "../../../server/app/data/sessions.ts";
import { HARNESS_LABEL, harnessAgent } from "../../../server/domain/agents.ts";
import { toStamp } from "../../../server/domain/dates.ts";
import type { Translator } from "../../../server/domain/translate.ts";
import type { SessionStatus } from "../../../server/domain/types.ts";
import { actions } from "../../actions.ts";
import { useAction } from "../../shell/action.ts";
import { AgentIcon, Icon } from "../../shell/icons.tsx";
import { useTranslation } from "../../shell/language.tsx";
import type { PopoverAnchor } from "../../shell/layers.ts";
import { Popover, PopoverItem, PopoverLabel, usePopover } from "../../shell/popover.tsx";
import { cx, IconButton } from "../../shell/ui.tsx";
import { attachChoices } from "./attaching.ts";
import { StatusDot } from "./status-dot.tsx";
import { shortWhen } from "./words.ts";

/* Sessions that the user started without the planner. */

type OutsideSession = OutsideSessionGroup["sessions"][number];

const LIKE: Record<OutsideSession["state"], SessionStatus> = {
  working: "running",
  waiting: "finished",
  idle: "closed",
};

export function outsideTitle({ computer, here, online }: OutsideSessionGroup, t: Translator): string {
  const place = here ? t("this computer ({0})", [computer]) : computer;
  return t("Not from Tavrenly, on {0}{1}", [place, online ? "" : t(" · offline")]);
}

type RowProps = {
  session: OutsideSession;
  /** "here" or the computer's id. */
  computer: string;
  attachable: readonly AttachableTask[];
  now: string;
};

export function OutsideSessionRow({ session, computer, attachable, now }: RowProps) {
  const t = useTranslation();
  const popover = usePopover();
  const { harness, state, project, place } = session;
  const title = session.title || t("Untitled session");
  const agent = harnessAgent(harness);
  const label = t(HARNESS_LABEL[harness]);
  return (
    <div
      className={cx("session-row", state === "waiting" && "needs", state === "idle" && "ended")}
      title={`${title}\n${[label, project, place].filter(Boolean).join(" · ")}`}
    >
      <StatusDot status={LIKE[state]} />
      <span className="key" />
      <span className="title truncate">{title}</span>
      <span className="project truncate">{project ?? place}</span>
      <span className="fact who">
        <AgentIcon agent={agent} />
        {label}
      </span>
      <IconButton className="attach" label={t("Attach to a task")} {...popover.trigger}>
        <Icon name="link" size={14} />
      </IconButton>
      {/* A hosted server may stand in another time zone than who looks. */}
      <span className="state" suppressHydrationWarning>
        {stateText(session, now, t)}
      </span>
      {popover.anchor && (
        <AttachPopover
          {...{ session, computer, attachable }}
          anchor={popover.anchor}
          onClose={popover.close}
        />
      )}
    </div>
  );
}

function stateText({ state, activeAt }: OutsideSession, now: string, t: Translator): string {
  if (state === "working") return t("Working now");
  const when = shortWhen(toStamp(new Date(activeAt)), now, t);
  return state === "waiting" ? t("Waiting for you · {0}", [when]) : t("Idle since {0}", [when]);
}

type AttachProps = Omit<RowProps, "now"> & { anchor: PopoverAnchor; onClose: () => void };

/** Gives the session a task, from which on it is one of the planner's own. */
function AttachPopover({ session, computer, attachable, anchor, onClose }: AttachProps) {
  const t = useTranslation();
  const router = useRouter();
  const { run, pending } = useAction();
  const [typed, setTyped] = useState("");
  const query = typed.trim().toLowerCase();
  const { harness, ref, title, projectId, project } = session;
  const goesOn = session.state !== "idle";
  const choices = attachChoices(attachable, query, goesOn, projectId);

  function attach(taskId: number | null) {
    if (pending) return;
    run(async () => {
      const answer = await actions.attachSessionAction({ computer, harness, ref, taskId, title, projectId });
      if (answer.ok) {
        onClose();
        if (answer.sessionId) router.push(`/sessions?s=${answer.sessionId}`);
      }
      return answer;
    });
  }

  return (
    <Popover anchor={anchor} onClose={onClose} width={360} className="flex flex-col">
      <PopoverLabel>{t("Attach to a task")}</PopoverLabel>
      <input
        // biome-ignore lint/a11y/noAutofocus: the popover was opened to search in it
        autoFocus
        className="field mx-1.5 mb-1 w-auto flex-none"
        aria-label={t("Search tasks")}
        placeholder={t("Search tasks")}
        autoComplete="off"
        spellCheck={false}
        value={typed}
        onChange={({ target }) => setTyped(target.value)}
      />
      {/* A long list stays as high while it is searched: it would move away from the pointer. */}
      <div className={cx("overflow-y-auto", attachable.length > 8 ? "h-72" : "max-h-72")}>
        {!query && (
          <PopoverItem
            icon={<Icon name="plus" size={14} />}
            hint={project ?? t("Inbox")}
            onClick={() => attach(null)}
          >
            {t("New task:")} {title || t("Untitled session")}
          </PopoverItem>
        )}
        {choices.map((task) => (
          <PopoverItem key={task.id} onClick={() => attach(task.id)}>
            <span className="key mr-2">{task.key}</span>
            {task.title}
          </PopoverItem>
        ))}
      </div>
      {query && choices.length === 0 && (
        <p className="px-2.5 py-1.5 text-control text-mut">{t("No open tasks match.")}</p>
      )}
      {goesOn && (
        <p className="px-2.5 py-1.5 text-caption text-mut2">
          {t("It's still going, so tasks with a running session aren't offered.")}
        </p>
      )}
    </Popover>
  );
}
