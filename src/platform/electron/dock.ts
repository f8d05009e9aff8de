/*
 * Wraps the shell's dock in the calls of Platform, with menus translated by menuTemplate.
 */
import { app, type Dock, Menu, nativeImage } from "electron";
import type { Platform } from "../types.ts";
import { menuTemplate } from "./menus.ts";

export function dockOf(dock: Dock): NonNullable<Platform["dock"]> {
  return {
    icon(path) {
      const image = nativeImage.createFromPath(path);
      // A path that cannot be read gives an empty image, and the dock then keeps the icon it has.
      if (!image.isEmpty()) dock.setIcon(image);
    },
    badge: (count) => void app.setBadgeCount(count),
    menu: (items) => dock.setMenu(Menu.buildFromTemplate(menuTemplate(items))),
    bounce: () => void dock.bounce("informational"),
  };
}
