import { authState, usesCloud } from "../account/connection.ts";
import { planOwner } from "../account/scope.ts";
import { thisDevice } from "../agents/this-device.ts";
import { localNoteDisplays, noteDisplaysFresh } from "../device/note-displays.ts";
import type { Device, DisplayInfo } from "../domain/types.ts";
import { MODE } from "../process/mode.ts";
import { store } from "../store/facade.ts";
import { refuse } from "./refusal.ts";
import { joined } from "./texts.ts";

/** The user's computers, this one first. `hereId` is null where none of them is this one. */
type Computers = { list: Device[]; hereId: string | null; withoutAccount?: true };

export async function userComputers(): Promise<Computers> {
  const here = MODE === "desktop" ? await thisDevice() : null;
  if (here && !(await usesCloud())) return { list: [here], hereId: here.id, withoutAccount: true };
  const others = (await store.listDevices()).filter(({ id, revokedAt }) => !revokedAt && id !== here?.id);
  return here?.id ? { list: [here, ...others], hereId: here.id } : { list: others, hereId: null };
}

export function lastSeenText({ lastSeenAt }: Pick<Device, "lastSeenAt">): string {
  if (!lastSeenAt) return "not seen yet";
  const minutes = Math.round((Date.now() - Date.parse(lastSeenAt)) / 60_000);
  if (minutes < 120) return `last seen ${minutes} min ago`;
  return `last seen ${minutes < 2880 ? `${Math.round(minutes / 60)} h ago` : lastSeenAt.slice(0, 10)}`;
}

export const NO_COMPUTER = "None of the user's computers is signed in to Tavrenly.";

/** The computer with this id or name, or the only one whose name begins so. */
export function pickComputer(text: string, list: readonly Device[]): Device {
  const wanted = text.trim();
  const name = wanted.toLowerCase();
  const begun = list.filter((device) => device.name.toLowerCase().startsWith(name));
  const found =
    list.find(({ id }) => id === wanted) ??
    list.find((device) => device.name.toLowerCase() === name) ??
    (begun.length === 1 ? begun[0] : null);
  if (found) return found;
  if (list.length === 0) refuse(NO_COMPUTER);
  refuse(`No computer named ${text}. The user's computers: ${namesOf(list)}.`);
}

export const namesOf = (computers: readonly Device[]) => computers.map(({ name }) => name).join(", ");

/** The computer that shows task notes, with its displays: the one named, else this one, else the only one that tells. */
export async function displayTarget(text?: string): Promise<{ device: Device; snapshot: DisplayInfo }> {
  const { list, hereId } = await userComputers();
  const device = text === undefined ? list.find(({ id }) => id === hereId) : pickComputer(text, list);
  if (device) {
    const scope = device.id === hereId && planOwner(await authState());
    const snapshot = (scope && localNoteDisplays(scope)) || (await store.getTaskNoteDisplays(device.id));
    if (noteDisplaysFresh(snapshot)) return { device, snapshot };
    refuse(`${device.name} is not reporting its displays. Open or update its Tavrenly desktop app first.`);
  }
  const reported = await Promise.all(
    list.map(async (one) => ({ device: one, snapshot: await store.getTaskNoteDisplays(one.id) })),
  );
  const current = reported.flatMap(({ device, snapshot }) =>
    noteDisplaysFresh(snapshot) ? [{ device, snapshot }] : [],
  );
  const [only, another] = current;
  if (only && !another) return only;
  if (another) {
    const names = namesOf(current.map((one) => one.device));
    refuse(`Ask which computer should show the notes: ${names}.`);
  }
  refuse(
    "No desktop app is reporting its displays. Open or update Tavrenly on the computer where the notes should appear.",
  );
}

export function displayLines({ displays, defaultDisplay }: DisplayInfo): string {
  return displays
    .map(({ id, label, primary, width, height, x, y, openCount, capacity }, index) =>
      joined([
        `${index + 1}. ${label} (display: ${id})`,
        primary && "primary",
        id === defaultDisplay && "remembered choice",
        `${width}×${height} usable`,
        `position ${x}, ${y}`,
        `${openCount}/${capacity} notes`,
      ]),
    )
    .join("\n");
}
