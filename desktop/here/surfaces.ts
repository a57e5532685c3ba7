import { EventEmitter } from "node:events";
import { readSync } from "node:fs";
import type { Menu as BuiltMenu, MenuItem, Shell, ShellNotification, ShellTray } from "../shell.ts";

/** What stands on the screen besides the windows. */
export const shown = {
  menu: null as Menu | null,
  tray: null as Tray | null,
  notifications: new Map<number, Notification>(),
  dialogs: new Map<number, Dialog>(),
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

  readonly id = ++last;
  readonly options: { title: string; body: string; icon?: string };

  constructor(options: { title: string; body: string; icon?: string }) {
    super();
    this.options = options;
  }

  show(): void {
    shown.notifications.set(this.id, this);
  }
}

export const dialog: Shell["dialog"] = {
  showMessageBox: (options) =>
    new Promise((resolve) => {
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
