import { EventEmitter } from "node:events";
import { existsSync, readFileSync, readSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type {
  Menu as BuiltMenu,
  MenuItem,
  MessageBox,
  Question,
  Shell,
  ShellNotification,
  ShellTray,
  ShellWindow,
} from "../shell.ts";
import { ensureStartMenuEntry } from "./app.ts";
import { getPath } from "./folders.ts";

/** What stands on the screen besides the windows. */
export const shown = {
  menu: null as Menu | null,
  tray: null as Tray | null,
  notifications: new Map<number, Shown>(),
  dialogs: new Map<number, Dialog>(),
};

type Shown = Pick<Notification, "options"> & {
  /** Not so of an earlier run. */
  held?: WeakRef<Notification>;
  isInCentre?: boolean;
};

type Dialog = {
  options: object & { buttons?: string[] };
  answer: (given: { button?: string; folder?: string }) => void;
};

let last = 0;

export class Menu implements BuiltMenu {
  static buildFromTemplate = (items: MenuItem[]) => new Menu(items);
  static setApplicationMenu(menu: BuiltMenu | null): void {
    shown.menu = menu as Menu | null;
  }

  readonly items: MenuItem[];

  constructor(items: MenuItem[]) {
    this.items = items.map((item) => ({ ...item }));
  }

  popup(): void {}
}

export class Tray extends EventEmitter implements ShellTray {
  readonly image: string;
  toolTip = "";
  menu: Menu | null = null;

  constructor(image: string) {
    super();
    this.image = image;
    shown.tray = this;
  }

  setToolTip(text: string): void {
    this.toolTip = text;
  }

  setContextMenu(menu: BuiltMenu | null): void {
    this.menu = menu as Menu | null;
  }

  displayBalloon({ title, content }: { title: string; content: string }): void {
    new Notification({ title, body: content }).show();
  }
}

export class Notification extends EventEmitter implements ShellNotification {
  static isSupported = () => true;
  static tellActivation = () => {};
  static handleActivation(listener: () => void): void {
    Notification.tellActivation = listener;
  }

  readonly id = ++last;
  readonly options: { title: string; body: string; icon?: string };

  constructor(options: { title: string; body: string; icon?: string }) {
    super();
    this.options = options;
  }

  show(): void {
    ensureStartMenuEntry();
    shown.notifications.set(this.id, { options: this.options, held: new WeakRef(this) });
  }
}

/** The notification centre keeps what the app has shown, also when that has ended. */
const centre = join(getPath("appData"), "notification-centre.json");

if (existsSync(centre)) {
  for (const options of JSON.parse(readFileSync(centre, "utf8"))) {
    shown.notifications.set(++last, { options, isInCentre: true });
  }
}

function keepCentre(): void {
  const waiting = [...shown.notifications.values()].filter(({ isInCentre }) => isInCentre);
  writeFileSync(centre, JSON.stringify(waiting.map(({ options }) => options)));
}

export function moveToCentre(id: number): void {
  shown.notifications.get(id)!.isInCentre = true;
  keepCentre();
}

export function takeAway(id: number): void {
  shown.notifications.delete(id);
  keepCentre();
}

setFlagsFromString("--expose-gc");
const collectGarbage: () => void = runInNewContext("gc");

/** What the app doesn't hold on to has gone by the time somebody presses it, and nothing happens. */
export function heldNotification(id: number): Notification | undefined {
  collectGarbage();
  return shown.notifications.get(id)?.held?.deref();
}

export const dialog: Shell["dialog"] = {
  showMessageBox: (over: Pick<ShellWindow, "id"> | MessageBox, question?: Question) =>
    new Promise((resolve) => {
      const options = question ?? (over as MessageBox);
      const buttons = options.buttons ?? ["OK"];
      ask({ ...options, buttons }, ({ button = "" }) => {
        if (!buttons.includes(button)) throw new Error(`The dialog has no button "${button}".`);
        resolve({ response: buttons.indexOf(button) });
      });
    }),
  showOpenDialog: (_, options) =>
    new Promise((resolve) =>
      ask(options, ({ folder }) => resolve({ canceled: !folder, filePaths: folder ? [folder] : [] })),
    ),
  /** Nothing else happens while it stands, so it stands in the terminal: Enter closes it. */
  showMessageBoxSync({ title, message, detail }) {
    console.log(`\n  ${title}\n  ${message}\n  ${detail ?? ""}\n  [OK]`);
    readSync(0, Buffer.alloc(1));
    return 0;
  },
};

function ask(options: Dialog["options"], answer: Dialog["answer"]): void {
  const id = ++last;
  shown.dialogs.set(id, {
    options,
    answer(given) {
      answer(given);
      shown.dialogs.delete(id);
    },
  });
}
