import type { MenuItem, Platform } from "#platform/types.ts";
import { cutText } from "#shared/cut-text.ts";
import type { AppState } from "./app-state.ts";

const MAX_TITLE = 48;

export type DockActions = { openWindow(route: string): void; isWindowFocused(): boolean };

/** The application in the Dock: how many threads wait, the way to the latest ones, and a nudge when a run begins to wait. */
export class AppDock {
  readonly #dock: NonNullable<Platform["dock"]>;
  readonly #actions: DockActions;
  /** Null until the first report: what waited before the application started is no news. */
  #parked: ReadonlySet<string> | null = null;

  constructor(dock: NonNullable<Platform["dock"]>, actions: DockActions) {
    this.#dock = dock;
    this.#actions = actions;
  }

  apply(state: AppState): void {
    this.#dock.badge(state.waitingCount);
    this.#dock.menu(dockMenu(state, this.#actions.openWindow));
    const before = this.#parked;
    this.#parked = new Set(state.parkedIds);
    if (!before || this.#parked.isSubsetOf(before) || this.#actions.isWindowFocused()) return;
    this.#dock.bounce();
  }
}

function dockMenu({ recentThreads }: AppState, open: (route: string) => void): MenuItem[] {
  const threads = recentThreads.map(({ id, title }) => ({
    label: shortTitle(title || "Untitled thread"),
    click: () => open(`/thread/${id}`),
  }));
  return [
    { label: "New thread", click: () => open("/new") },
    ...(threads.length > 0 ? [{ separator: true }, ...threads] : []),
  ];
}

function shortTitle(title: string): string {
  return title.length > MAX_TITLE ? `${cutText(title, MAX_TITLE - 1)}…` : title;
}
