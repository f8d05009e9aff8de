import type { AppWindow, WindowOptions } from "#platform/types.ts";

export type SideWindowOptions = {
  url: string;
  window: WindowOptions;
  create(options: WindowOptions): AppWindow;
  /** Windows work as ever but are never put before the person. */
  hidden: boolean;
  onOpenWindow(url: string): void;
  onNavigate(url: string): boolean;
};

/** Opens a window that shows content of others, apart from the app windows and without their bridge. */
export function openSideWindow(options: SideWindowOptions): AppWindow {
  const window = options.create(options.window);
  window.onOpenWindow(options.onOpenWindow);
  window.onNavigate(options.onNavigate);
  if (!options.hidden) window.on("painted", () => window.show(true));
  // It fails when the person closes the window before its page is there.
  window.load(options.url).catch(() => {});
  return window;
}
