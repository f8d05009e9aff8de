import type { AppWindow } from "#platform/types.ts";
import { showRoute } from "./page-route.ts";

export type WindowOpenerOptions = {
  current(): AppWindow | null;
  create(route?: string): void;
  /** Windows work as ever but are never put before the person. */
  hidden: boolean;
};

/** Brings the current window forward, at a route when one is given, or opens a window when there is none. */
export function createWindowOpener(options: WindowOpenerOptions): (route?: string) => void {
  return (route) => {
    const window = options.current();
    if (!window) {
      options.create(route);
      return;
    }
    if (route) showRoute(window, route);
    if (options.hidden) return;
    if (window.state().minimised) window.restore();
    window.show(true);
    window.focus();
  };
}
