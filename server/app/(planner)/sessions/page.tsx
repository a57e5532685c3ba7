import { pack } from "../../../../ui/shell/packed.ts";
import { SessionsView } from "../../../../ui/views/sessions/sessions-view.tsx";
import { sessionsPage } from "../../data/sessions-page.ts";
import { plannerGate } from "../../gate.ts";
import { type Query, textOf } from "../../query.ts";

export default async function SessionsPage({ searchParams }: { searchParams: Query<"s"> }) {
  await plannerGate();
  return <SessionsView data={pack(await sessionsPage(textOf((await searchParams).s)))} />;
}
