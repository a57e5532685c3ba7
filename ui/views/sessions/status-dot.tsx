import type { SessionStatus } from "../../../server/domain/types.ts";

const LOOKS: Record<SessionStatus, string> = {
  finished: "bg-accent",
  starting: "bg-mut",
  running: "bg-mut",
  done: "bg-faint",
  closed: "shadow-[inset_0_0_0_1.5px_var(--dim)]",
  failed: "shadow-[inset_0_0_0_1.5px_var(--dim)]",
};

/** How a session stands. One that needs the user looks like a finished one. */
export function StatusDot({ status, needsUser = false }: { status: SessionStatus; needsUser?: boolean }) {
  return <span className={`size-1.75 flex-none rounded-full ${LOOKS[needsUser ? "finished" : status]}`} />;
}
