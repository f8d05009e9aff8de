import type { AppWindowRole } from "#ipc/app.ts";
import type { AppWindow, Sender } from "#platform/types.ts";
import type { StreamRouter } from "../streams/stream-router.ts";

/** A window keeps its role for life. */
type Entry = { role: AppWindowRole; streams: StreamRouter };

/** The open app windows and the order in which they had the focus. */
export class AppWindows {
  readonly #entries = new Map<AppWindow, Entry>();
  /** From the least to the most recently focused. A spare window joins once it is adopted. */
  readonly #order = new Set<AppWindow>();

  add(window: AppWindow, role: AppWindowRole, streams: StreamRouter, { spare = false } = {}): void {
    this.#entries.set(window, { role, streams });
    if (!spare) this.#order.add(window);
  }

  /** Makes the former spare window an ordinary one, focused last. */
  adopt(window: AppWindow): void {
    if (this.#entries.has(window)) this.#putLast(window);
  }

  focused(window: AppWindow): void {
    if (this.#order.has(window)) this.#putLast(window);
  }

  remove(window: AppWindow): Entry | undefined {
    const entry = this.#entries.get(window);
    this.#entries.delete(window);
    this.#order.delete(window);
    return entry;
  }

  /** The window in which links, notifications and the Dock open what they name. */
  current(): AppWindow | null {
    return this.all().at(-1) ?? null;
  }

  /** The app window whose page sent a request. */
  fromSender(sender: Sender): AppWindow | null {
    const { window } = sender;
    return window && this.#entries.has(window) && isOpen(window) ? window : null;
  }

  role(window: AppWindow): AppWindowRole | null {
    return this.#entries.get(window)?.role ?? null;
  }

  streams(window: AppWindow): StreamRouter | null {
    return this.#entries.get(window)?.streams ?? null;
  }

  hasMain(): boolean {
    return this.all({ spare: true }).some((window) => this.role(window) === "main");
  }

  all({ spare = false } = {}): AppWindow[] {
    return [...(spare ? this.#entries.keys() : this.#order)].filter(isOpen);
  }

  #putLast(window: AppWindow): void {
    this.#order.delete(window);
    this.#order.add(window);
  }
}

function isOpen(window: AppWindow): boolean {
  return !window.state().destroyed;
}
