import type { AppWindow, Point, Rect, Size } from "#platform/types.ts";
import { containsPoint, detachedBounds } from "./geometry.ts";

const FOLLOW_MS = 16;
const SPARE_IDLE_MS = 300_000;
const RESPARE_DELAY_MS = 1_500;

/** `only` asks the window app for a window without the tabs of the last one. */
const IDLE_ROUTE = "/new?only";
const threadRoute = (threadId: string) => `/thread/${encodeURIComponent(threadId)}?only`;

export type TearOffHost = {
  /** Makes a hidden window that counts as no ordinary one yet. */
  createSpare(route: string): AppWindow;
  /** Changes the route within the page. A load would take the focus, and with it end the drag. */
  navigate(window: AppWindow, route: string): void;
  /** The ordinary windows. */
  windows(): AppWindow[];
  cursor(): Point;
  workArea(at: Point): Rect;
  /** Makes a torn-off window an ordinary one and puts it before the person. */
  adopt(window: AppWindow): void;
  hidden: boolean;
};

type Spare = {
  window: AppWindow;
  /** Its first frame is there to show. */
  painted: boolean;
  /** The window app runs in it, so it can receive a drop. */
  booted: boolean;
  /** The person sees it under the cursor. */
  shown: boolean;
  /** It is on screen, though perhaps transparent. */
  ordered: boolean;
};

type Drag = { source: AppWindow; size: Size; at: Point | null; follow: NodeJS.Timeout };

/**
 * Lets a tab be dragged out into a window of its own. A spare window waits, already running, takes on the dragged
 * thread and follows the cursor wherever no app window lies under it.
 */
export class TabTearOff {
  readonly #host: TearOffHost;
  #spare: Spare | null = null;
  /** Kept windows whose first frame is still to come. */
  readonly #adopting = new Set<Spare>();
  /** Where windows are to go as soon as the window app runs in them. Before that nothing follows a changed route. */
  readonly #awaited = new Map<AppWindow, string>();
  #drag: Drag | null = null;
  #idleTimer: NodeJS.Timeout | undefined;
  #respareTimer: NodeJS.Timeout | undefined;

  constructor(host: TearOffHost) {
    this.#host = host;
  }

  /** The person is near a tab that could be dragged out: has a spare window ready. */
  prepare(): void {
    if (this.#drag) return;
    clearTimeout(this.#respareTimer);
    this.#idle(this.#liveSpare() ?? this.#boot(IDLE_ROUTE), { navigate: false });
  }

  /** A drag began. The only tab of a window is not detachable: tearing it off would change nothing. */
  started(source: AppWindow, threadId: string, detachable: boolean): void {
    this.#stopFollowing();
    if (!detachable) return;
    clearTimeout(this.#idleTimer);
    clearTimeout(this.#respareTimer);
    const spare = this.#liveSpare();
    if (spare) this.#turn(spare, threadRoute(threadId));
    else this.#boot(threadRoute(threadId));
    const { width, height } = source.bounds();
    const follow = setInterval(() => this.#follow(), FOLLOW_MS);
    this.#drag = { source, size: { width, height }, at: null, follow };
  }

  /** A drag ended. True when the thread now lives in the torn-off window, and its tab may go. */
  ended(source: AppWindow, accepted: boolean): boolean {
    const drag = this.#drag;
    if (drag?.source !== source) return false;
    this.#stopFollowing();
    const spare = this.#liveSpare();
    if (!spare) return false;
    const cursor = this.#host.cursor();
    if (!spare.shown && (accepted || this.#overWindow(cursor))) {
      this.#idle(spare);
      return false;
    }
    this.#keep(spare, detachedBounds(cursor, drag.size, this.#host.workArea(cursor)));
    return true;
  }

  painted(window: AppWindow): void {
    if (this.#spare?.window === window) this.#spare.painted = true;
    for (const kept of this.#adopting) if (kept.window === window) this.#adopt(kept);
  }

  booted(window: AppWindow): void {
    if (this.#spare?.window === window) this.#spare.booted = true;
    const route = this.#awaited.get(window);
    this.#awaited.delete(window);
    if (route) this.#host.navigate(window, route);
  }

  closed(window: AppWindow): void {
    this.#awaited.delete(window);
    if (this.#spare?.window === window) {
      this.#stopFollowing();
      clearTimeout(this.#idleTimer);
      this.#spare = null;
    } else if (this.#drag?.source === window) {
      // Nobody is left to report the end of the drag.
      this.#stopFollowing();
      const spare = this.#liveSpare();
      if (spare) this.#idle(spare);
    }
    for (const kept of this.#adopting) if (kept.window === window) this.#adopting.delete(kept);
  }

  #liveSpare(): Spare | null {
    return this.#spare && !this.#spare.window.state().destroyed ? this.#spare : null;
  }

  #boot(route: string): Spare {
    const window = this.#host.createSpare(route);
    this.#spare = { window, painted: false, booted: false, shown: false, ordered: false };
    return this.#spare;
  }

  #turn(spare: Spare, route: string): void {
    if (spare.booted) this.#host.navigate(spare.window, route);
    else this.#awaited.set(spare.window, route);
  }

  #follow(): void {
    const drag = this.#drag;
    const spare = this.#liveSpare();
    if (!drag || !spare) return;
    const cursor = this.#host.cursor();
    if (!spare.booted || this.#overWindow(cursor)) {
      this.#conceal(spare);
      return;
    }
    if (!spare.shown || cursor.x !== drag.at?.x || cursor.y !== drag.at.y) {
      drag.at = cursor;
      spare.window.setBounds(detachedBounds(cursor, drag.size, this.#host.workArea(cursor)));
    }
    if (!spare.shown) this.#reveal(spare);
  }

  #reveal(spare: Spare): void {
    spare.shown = true;
    if (this.#host.hidden) return;
    spare.window.setGhost(false);
    if (!spare.ordered) spare.window.show(false);
    spare.ordered = true;
  }

  /** A hidden window stays under the cursor for a moment on macOS and would take the drop; a ghost does not. */
  #conceal(spare: Spare): void {
    if (!spare.shown) return;
    spare.shown = false;
    spare.window.setGhost(true);
  }

  #hide(spare: Spare): void {
    spare.shown = false;
    if (!spare.ordered) return;
    spare.ordered = false;
    spare.window.hide();
    spare.window.setGhost(false);
  }

  /** Lets the spare wait for the next drag, though not for ever. */
  #idle(spare: Spare, { navigate = true } = {}): void {
    this.#hide(spare);
    if (navigate) this.#turn(spare, IDLE_ROUTE);
    clearTimeout(this.#idleTimer);
    this.#idleTimer = setTimeout(() => {
      const unused = this.#liveSpare();
      this.#spare = null;
      unused?.window.close();
    }, SPARE_IDLE_MS);
  }

  #keep(spare: Spare, bounds: Rect): void {
    this.#spare = null;
    spare.window.setGhost(false);
    spare.window.setBounds(bounds);
    if (spare.painted) this.#adopt(spare);
    else this.#adopting.add(spare);
    clearTimeout(this.#respareTimer);
    this.#respareTimer = setTimeout(() => this.prepare(), RESPARE_DELAY_MS);
  }

  #adopt(spare: Spare): void {
    this.#adopting.delete(spare);
    if (!spare.window.state().destroyed) this.#host.adopt(spare.window);
  }

  /** Visibility plays no part: macOS calls a window invisible when another, perhaps the spare, lies over it. */
  #overWindow(cursor: Point): boolean {
    return this.#host.windows().some((window) => {
      const { destroyed, minimised } = window.state();
      return !destroyed && !minimised && containsPoint(window.bounds(), cursor);
    });
  }

  #stopFollowing(): void {
    clearInterval(this.#drag?.follow);
    this.#drag = null;
  }
}
