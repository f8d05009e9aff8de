import type { MenuItem, Platform } from "#platform/types.ts";

export type TrayOptions = {
  icon: string;
  productName: string;
  openWindow(route?: string): void;
  quit(): void;
};

/** The application's icon in the menu bar. The answer removes it. */
export function openAppTray(platform: Pick<Platform, "tray">, options: TrayOptions): () => void {
  const { icon, productName, openWindow, quit } = options;
  const tray = platform.tray?.({ icon, title: productName, onClick: () => openWindow() });
  const menu: MenuItem[] = [
    { label: `Open ${productName}`, click: () => openWindow() },
    { label: "New thread", click: () => openWindow("/new") },
    { separator: true },
    { label: `Quit ${productName}`, click: quit },
  ];
  tray?.setMenu(menu);
  return () => tray?.destroy();
}
