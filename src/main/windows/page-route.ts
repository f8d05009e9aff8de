import type { AppWindow } from "#platform/types.ts";

/** Changes the route within a window's page. Unlike a load it leaves the focus where it is. */
export function navigateInPage(window: AppWindow, route: string): void {
  // The page may be gone by then, and its route with it.
  window.run(`location.hash = ${JSON.stringify(route)}`).catch(() => {});
}
