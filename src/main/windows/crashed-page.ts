import type { Log } from "#lib/log.ts";
import type { AppWindow } from "#platform/types.ts";

const MOST_RELOADS = 3;
const WITHIN_MS = 60_000;

/** Loads the page of a window again when its process dies, unless it keeps dying. */
export function reviveCrashedPage(window: AppWindow, log: Log): void {
  let reloads: number[] = [];
  window.on("crashed", () => {
    if (window.state().destroyed) return;
    const now = performance.now();
    reloads = reloads.filter((at) => now - at < WITHIN_MS);
    if (reloads.length === MOST_RELOADS) return log("The page of a window keeps crashing. It is not loaded again.");
    reloads.push(now);
    log("The page of a window has crashed. It is loaded again.");
    window.reload();
  });
}
