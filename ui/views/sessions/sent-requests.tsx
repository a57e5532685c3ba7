import { RequestChip } from "../../sessions/request-chip.tsx";
import { useClock } from "../../shell/clock.tsx";
import { GroupHead } from "../../shell/heads.tsx";
import { useTranslation } from "../../shell/language.tsx";
import { requestShown, statusAt, useLaunchState } from "../../shell/live-state.ts";

/** What other computers were asked to start and haven't. */
export function SentRequests() {
  const t = useTranslation();
  const now = useClock();
  const sent = useLaunchState().requests.filter(
    (request) =>
      request.kind === "start" && statusAt(request, now) !== "launched" && requestShown(request, now),
  );
  if (sent.length === 0) return null;
  return (
    <section aria-label={t("Sent to your computers")}>
      <GroupHead title={t("Sent to your computers")} count={sent.length} />
      {sent.map((request) => (
        <div
          key={request.id}
          className="flex min-h-row flex-wrap items-center gap-x-3 gap-y-1 border-line border-b py-1.5 pr-inset pl-10"
        >
          <span className="key w-12.5">{request.taskKey ?? "—"}</span>
          <span className="min-w-30 flex-1 truncate text-fg2">{request.taskTitle ?? t("Deleted task")}</span>
          <RequestChip request={request} now={now} link={false} />
        </div>
      ))}
    </section>
  );
}
