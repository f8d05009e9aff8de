import type { ContextMenuParams, MenuItemConstructorOptions, WebContents } from "electron";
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
  | "selectionText"
  | "x"
  | "y"
>;
type Page = Pick<WebContents, "copyImageAt" | "replaceMisspelling" | "showDefinitionForSelection">;

/** Gives a page the menu that a Mac shows for texts, links and pictures. The shell has none of its own. */
export function showContextMenus(page: WebContents): void {
  page.on("context-menu", (_event, clicked) => {
    const template = contextMenu(clicked, page, process.platform);
    if (template.length > 0) Menu.buildFromTemplate(template).popup({ ...(clicked.frame && { frame: clicked.frame }) });
  });
}

export function contextMenu(clicked: Clicked, page: Page, os: NodeJS.Platform): MenuItemConstructorOptions[] {
  const { dictionarySuggestions, editFlags, hasImageContents, isEditable, linkURL, misspelledWord, x, y } = clicked;
  const selection = clicked.selectionText.trim();
  const shown = selection.length > SHOWN_LENGTH ? `${selection.slice(0, SHOWN_LENGTH)}…` : selection;
  const corrections = dictionarySuggestions.map((word) => ({
    label: word,
    click: () => page.replaceMisspelling(word),
  }));
  const groups: MenuItemConstructorOptions[][] = [
    misspelledWord && corrections.length === 0 ? [{ label: "No Guesses Found", enabled: false }] : corrections,
    selection && os === "darwin"
      ? [{ label: `Look Up “${shown}”`, click: () => page.showDefinitionForSelection() }]
      : [],
    linkURL ? [{ label: "Copy Link", click: () => clipboard.writeText(linkURL) }] : [],
    hasImageContents ? [{ label: "Copy Image", click: () => page.copyImageAt(x, y) }] : [],
    [
      ...(isEditable ? [{ role: "cut" as const, enabled: editFlags.canCut }] : []),
      ...(isEditable || selection ? [{ role: "copy" as const, enabled: editFlags.canCopy }] : []),
      ...(isEditable ? [{ role: "paste" as const, enabled: editFlags.canPaste }] : []),
    ],
  ];
  return groups
    .filter((group) => group.length > 0)
    .flatMap((group, index) => (index === 0 ? group : [{ type: "separator" as const }, ...group]));
}
