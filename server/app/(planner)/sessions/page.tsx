import { pack } from "../../../../ui/shell/packed.ts";
import { SessionsView } from "../../../../ui/views/sessions/sessions-view.tsx";
import { type Query, textOf } from "../../data/planning-pages.ts";
import { sessionsPage } from "../../data/sessions-page.ts";
import { plannerGate } from "../../gate.ts";

export default async function SessionsPage({ searchParams }: { searchParams: Query<"s"> }) {
  await plannerGate();
  return <SessionsView data={pack(await sessionsPage(textOf((await searchParams).s)))} />;
}
