import type { MenuItem, Platform } from "#platform/types.ts";

const SEPARATOR: MenuItem = { separator: true };

/** The application menu, with what updates and the terminal command add to it. */
export function appMenuTemplate(
  productName: string,
  os: NodeJS.Platform,
  updates: MenuItem[],
  command: MenuItem[],
): MenuItem[] {
  const groups = [updates, command].flatMap((group) => (group.length > 0 ? [...group, SEPARATOR] : []));
  const quit: MenuItem = { role: "quit", label: `Quit ${productName}` };
  const standard: MenuItem[] = [{ role: "editMenu" }, { role: "viewMenu" }, { role: "windowMenu" }];
  if (os !== "darwin") return [{ label: "File", items: [...groups, quit] }, ...standard];
  return [
    {
      label: productName,
      items: [
        { role: "about", label: `About ${productName}` },
        SEPARATOR,
        ...groups,
        { role: "services" },
        SEPARATOR,
        { role: "hide", label: `Hide ${productName}` },
        { role: "hideOthers" },
        { role: "unhide" },
        SEPARATOR,
        quit,
      ],
    },
    // The shortcut without Shift closes a tab of the window.
    { label: "File", items: [{ role: "close", label: "Close Window", shortcut: "CommandOrControl+Shift+W" }] },
    ...standard,
  ];
}

export function commandMenuItems(actions: { install(): void; uninstall(): void }): MenuItem[] {
  return [
    { label: "Install ‘tarn’ Command in PATH…", click: () => actions.install() },
    { label: "Uninstall ‘tarn’ Command…", click: () => actions.uninstall() },
  ];
}

/** The About panel; the line on updates stands where credits would. */
export function aboutPanelOptions(
  productName: string,
  version: string,
  updateLine?: string,
): Parameters<Platform["setAbout"]>[0] {
  return { name: productName, version, ...(updateLine && { credits: updateLine }) };
}
