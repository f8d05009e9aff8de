import { Menu, nativeImage, Tray } from "electron";
import type { Platform } from "../types.ts";
import { menuTemplate } from "./menus.ts";

export const openTray: NonNullable<Platform["tray"]> = ({ icon, title, onClick }) => {
  const image = icon ? nativeImage.createFromPath(icon) : nativeImage.createEmpty();
  // The system draws a template in the colour of its menu bar.
  image.setTemplateImage(true);
  const tray = new Tray(image);
  tray.setToolTip(title);
  if (image.isEmpty()) tray.setTitle(title);
  // On a Mac a click opens the menu.
  if (process.platform !== "darwin") tray.on("click", () => onClick());
  return {
    setMenu: (items) => tray.setContextMenu(Menu.buildFromTemplate(menuTemplate(items))),
    destroy: () => tray.destroy(),
  };
};
