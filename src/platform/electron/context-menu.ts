import type { BrowserWindow, ContextMenuParams, MenuItemConstructorOptions, WebContents } from "electron";
import { clipboard, Menu } from "electron";

/** The most of a selection that a menu shows. */
const SHOWN_LENGTH = 30;

type Clicked = Pick<
  ContextMenuParams,
  | "dictionarySuggestions"
  | "editFlags"
  | "hasImageContents"
  | "isEditable"
  | "linkURL"
  | "misspelledWord"
  | "pageURL"
  | "selectionText"
  | "x"
  | "y"
>;
type Page = Pick<
  WebContents,
  "copy" | "copyImageAt" | "cut" | "paste" | "replaceMisspelling" | "showDefinitionForSelection"
>;

/** Gives a window's page the menu that a Mac shows for texts, links and pictures. The shell has none of its own. */
export function showContextMenus(window: BrowserWindow): void {
  const page = window.webContents;
  page.on("context-menu", (_event, clicked) => {
    const template = contextMenu(clicked, page, process.platform);
    if (template.length === 0) return;
    // A right click does not bring a window to the front, and the menu would go to the one that is there.
    Menu.buildFromTemplate(template).popup({ window, ...(clicked.frame && { frame: clicked.frame }) });
  });
}

export function contextMenu(clicked: Clicked, page: Page, os: NodeJS.Platform): MenuItemConstructorOptions[] {
  const { dictionarySuggestions, editFlags, hasImageContents, isEditable, linkURL, misspelledWord, pageURL, x, y } =
    clicked;
  const selection = clicked.selectionText.trim();
  const shown = selection.length > SHOWN_LENGTH ? `${selection.slice(0, SHOWN_LENGTH)}…` : selection;
  const corrections = dictionarySuggestions.map((word) => ({
    label: word,
    click: () => page.replaceMisspelling(word),
  }));
  const groups: MenuItemConstructorOptions[][] = [
    misspelledWord && corrections.length === 0 ? [{ label: "No Guesses Found", enabled: false }] : corrections,
    selection && os === "darwin"
      ? [{ label: `Look Up “${shown.replaceAll("&", "&&")}”`, click: () => page.showDefinitionForSelection() }]
      : [],
    // A link within the page means nothing elsewhere.
    linkURL && withoutPlace(linkURL) !== withoutPlace(pageURL)
      ? [{ label: "Copy Link", click: () => clipboard.writeText(linkURL) }]
      : [],
    hasImageContents ? [{ label: "Copy Image", click: () => page.copyImageAt(x, y) }] : [],
    // The shell's own items would reach the window in front.
    [
      ...(isEditable ? [{ label: "Cut", enabled: editFlags.canCut, click: () => page.cut() }] : []),
      ...(isEditable || selection ? [{ label: "Copy", enabled: editFlags.canCopy, click: () => page.copy() }] : []),
      ...(isEditable ? [{ label: "Paste", enabled: editFlags.canPaste, click: () => page.paste() }] : []),
    ],
  ];
  return groups
    .filter((group) => group.length > 0)
    .flatMap((group, index) => (index === 0 ? group : [{ type: "separator" as const }, ...group]));
}

const withoutPlace = (url: string) => url.replace(/#.*/s, "");
