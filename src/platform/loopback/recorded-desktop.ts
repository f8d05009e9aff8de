import type { MenuItem, Platform, UpdaterEvent } from "../types.ts";

type FolderDialog = { kind: "folder" } & Omit<Parameters<Platform["chooseFolder"]>[0], "window">;
type MessageDialog = { kind: "message" } & Parameters<Platform["message"]>[0];
type Notification = Parameters<Platform["notifications"]["show"]>[0];
type Tray = Parameters<NonNullable<Platform["tray"]>>[0] & { menu: MenuItem[] };
/** The path of the chosen folder, the index of the pressed button, or null. */
type Answer = string | number | null;

/** The parts of a desktop that no page shows, kept so that a test can look at them and use them. */
export class RecordedDesktop {
  menu: MenuItem[] = [];
  about: Parameters<Platform["setAbout"]>[0] | null = null;
  tray: Tray | null = null;
  readonly dock = { icon: null as string | null, badge: 0, menu: [] as MenuItem[], bounces: 0 };
  readonly notifications: Notification[] = [];
  /** Tells the application what becomes of updates. */
  tellOfUpdate: (event: UpdaterEvent) => void = () => {};
  readonly openedLinks: string[] = [];
  readonly revealedPaths: string[] = [];
  readonly dialogs: (FolderDialog | MessageDialog)[] = [];
  /** Dialogs that wait for an answer, or answers that wait for a dialog; never both. */
  readonly #waiting: ((answer: Answer) => void)[] = [];
  readonly #prepared: { answer: Answer; taken(): void }[] = [];

  openTray(options: Omit<Tray, "menu">) {
    const tray: Tray = { ...options, menu: [] };
    this.tray = tray;
    return {
      setMenu: (items: MenuItem[]) => {
        tray.menu = items;
      },
      destroy: () => {
        if (this.tray === tray) this.tray = null;
      },
    };
  }

  /** Shows a dialog until it is answered. */
  async ask(dialog: FolderDialog | MessageDialog): Promise<Answer> {
    this.dialogs.push(dialog);
    const prepared = this.#prepared.shift();
    prepared?.taken();
    const answer = prepared ? prepared.answer : await new Promise<Answer>((resolve) => this.#waiting.push(resolve));
    this.dialogs.splice(this.dialogs.indexOf(dialog), 1);
    return answer;
  }

  /** Answers the oldest open dialog, or the next one to open. Ends once it was given. */
  answer(answer: Answer): Promise<void> {
    const waiting = this.#waiting.shift();
    if (waiting) {
      waiting(answer);
      return Promise.resolve();
    }
    return new Promise((taken) => this.#prepared.push({ answer, taken }));
  }

  /** Presses the item that the labels lead to. */
  press(menu: MenuItem[], labels: readonly string[]): void {
    let items: MenuItem[] | undefined = menu;
    let item: MenuItem | undefined;
    for (const label of labels) {
      item = items?.find((candidate) => (candidate.label ?? candidate.role) === label);
      items = item?.items;
    }
    if (!item) throw new Error(`No menu item ${labels.join(" → ")}.`);
    if (item.enabled === false || !item.click) throw new Error(`${labels.join(" → ")} cannot be pressed.`);
    item.click();
  }
}
