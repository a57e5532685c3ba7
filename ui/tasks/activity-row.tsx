import { dateOnly, fmtSpan, fmtTime, parseLocal } from "../../server/domain/dates.ts";
import type { Area, EventOccurrence } from "../../server/domain/types.ts";
import { actions } from "../actions.ts";
import { useNow } from "../shell/clock.tsx";
import { Icon } from "../shell/icons.tsx";
import { useTranslation } from "../shell/language.tsx";
import { cx, Dot } from "../shell/ui.tsx";
import { openActivity } from "./open.ts";
import { Tick } from "./task-row.tsx";

type RowProps = { activity: EventOccurrence; area?: Area };

/** One activity of a day as a line of a list. */
export function ActivityRow({ activity, area }: RowProps) {
  const t = useTranslation();
  const now = useNow();
  const { eventId, title, start, end, weekly, done } = activity;
  const past = end <= now;
  const [from, to] = [fmtTime(start), fmtTime(end)];
  return (
    <div className={cx("task-row activity", done && "closed", past && "past")}>
      <span className="mark" title={t("Activity")}>
        <Icon name="calendar" size={14} />
      </span>
      <span className="when">{from}</span>
      <Tick
        status={done ? "done" : "todo"}
        title={weekly ? t("Marks this day only") : undefined}
        onToggle={() => actions.setEventDoneAction(eventId, dateOnly(start), !done)}
      />
      <button type="button" className="title" onClick={() => openActivity(activity)}>
        {title}
      </button>
      {start <= now && !past && !done && <span className="fact text-accent">{t("Now")}</span>}
      {area && (
        <span className="whole">
          <span className="fact about">
            <Dot color={area.color} size={6} />
            <span className="truncate">{area.name}</span>
          </span>
        </span>
      )}
      <span className="last-fact">
        <span className={cx("due", (past || done) && "closed")} title={`${from}–${to}`}>
          <Icon name="clock" size={12} />
          {fmtSpan(parseLocal(end).getTime() - parseLocal(start).getTime())}
        </span>
      </span>
      <span className="float" />
    </div>
  );
}
