import { appState } from "../../data/app-state.ts";

export async function GET() {
  return Response.json(await appState(), { headers: { "Cache-Control": "no-store" } });
}
