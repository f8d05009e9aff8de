/*
 * Puts one menu through menuTemplate that has each kind of item: nested, disabled, separator, role
 * with shortcut, and a plain click.
 */
import { expect, test, vi } from "vitest";
import { menuTemplate } from "./menus.ts";

test("menus keep their texts, clicks and submenus in the shell's words", () => {
  const click = vi.fn();
  const template = menuTemplate([
    {
      label: "File",
      items: [
        { label: "Up to date.", enabled: false },
        { separator: true },
        { role: "close", label: "Close Window", shortcut: "CommandOrControl+Shift+W" },
      ],
    },
    { role: "editMenu" },
    { label: "New thread", click },
  ]);
  // Strict equality also counts keys that are undefined, so a role or submenu that an item lacks
  // must be left out altogether.
  expect(template).toStrictEqual([
    {
      label: "File",
      submenu: [
        { label: "Up to date.", enabled: false },
        { type: "separator" },
        { role: "close", label: "Close Window", accelerator: "CommandOrControl+Shift+W" },
      ],
    },
    { role: "editMenu" },
    { label: "New thread", click },
  ]);
});
