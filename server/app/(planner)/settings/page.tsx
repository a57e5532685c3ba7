import { plannerGate } from "../../gate.ts";

/** The frame around it moves on to a section: only the browser knows the one that the address's hash names. */
export default async function SettingsPage() {
  await plannerGate();
  return null;
}
