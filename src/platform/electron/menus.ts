/*
 * Translates the platform's menu items into Electron's, level by level: items become a submenu, a
 * shortcut an accelerator, and a separator a type.
 */
import type { MenuItemConstructorOptions } from "electron";
import type { MenuItem } from "../types.ts";

/** A menu in the form that the shell builds one from. */
export function menuTemplate(items: readonly MenuItem[]): MenuItemConstructorOptions[] {
  // A separator drops whatever else its item holds. Label, click and enabled pass through in the
  // rest.
  return items.map(({ separator, role, shortcut, items: inner, ...item }) =>
    separator
      ? { type: "separator" }
      : {
          ...item,
          ...(role && { role: role as NonNullable<MenuItemConstructorOptions["role"]> }),
          ...(shortcut && { accelerator: shortcut }),
          ...(inner && { submenu: menuTemplate(inner) }),
        },
  );
}
