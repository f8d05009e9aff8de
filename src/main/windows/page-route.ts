import type { AppWindow } from "#platform/types.ts";
import { RENDERER_URL } from "#shared/links/app-origin.ts";

/**
 * Shows a route in an app window. It changes within the page, whose shells and unsent files a load could end: a desktop may
 * take the address that is already shown for a reload. Only a window that has lost its page loads one.
 */
export function showRoute(window: AppWindow, route: string): void {
  const change = `if (!document.getElementById("app")) throw new Error("The window app is not here.");
    location.hash = ${JSON.stringify(route)}`;
  window
    .run(change)
    .catch(() => window.load(`${RENDERER_URL}#${route}`))
    // The window closed, or another load overtook this one.
    .catch(() => {});
}
