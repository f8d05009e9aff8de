/*
 * Puts an icon in the menu bar and rebuilds its whole menu each time the caller hands over new
 * update items.
 */
import type { MenuItem, Platform } from "#platform/types.ts";

export type TrayOptions = {
  icon: string;
  productName: string;
  openWindow(route?: string): void;
  quit(): void;
};

/** The application's icon in the menu bar, whose menu tells how updates stand. */
export function openAppTray(platform: Pick<Platform, "tray">, options: TrayOptions) {
  const { icon, productName, openWindow, quit } = options;
  // Undefined where the platform has no tray, and both returned functions then do nothing.
  const tray = platform.tray?.({ icon, title: productName, onClick: () => openWindow() });
  const separator: MenuItem = { separator: true };
  const showUpdates = (updates: readonly MenuItem[]) =>
    tray?.setMenu([
      { label: `Open ${productName}`, click: () => openWindow() },
      { label: "New thread", click: () => openWindow("/new") },
      separator,
      ...(updates.length > 0 ? [...updates, separator] : []),
      { label: `Quit ${productName}`, click: quit },
    ]);
  // Gives the icon a menu before there is any word on updates.
  showUpdates([]);
  return { showUpdates, close: () => tray?.destroy() };
}
