/*
 * Checks the menu that contextMenu builds for a right click. Each row lays a few properties over a
 * click on nothing, and the resulting items are reduced to their labels for comparison. The page
 * is a set of mocks, so what an item does can be observed without a window.
 */
import type { MenuItemConstructorOptions } from "electron";
import { expect, test, vi } from "vitest";
import { contextMenu } from "./context-menu.ts";

// An empty module is enough: clipboard and Menu are touched only when a link is copied or a menu
// pops up, which no test here does.
vi.mock("electron", () => ({}));

const page = {
  copy: vi.fn(),
  copyImageAt: vi.fn(),
  cut: vi.fn(),
  paste: vi.fn(),
  replaceMisspelling: vi.fn(),
  showDefinitionForSelection: vi.fn(),
};
const flags = { canCut: true, canCopy: true, canPaste: true } as Parameters<typeof contextMenu>[0]["editFlags"];
/**
 * The address ends in a place, so a link to "#/settings" differs from it only after the "#" and
 * must offer nothing.
 */
const nothing = {
  dictionarySuggestions: [],
  editFlags: flags,
  hasImageContents: false,
  isEditable: false,
  linkURL: "",
  misspelledWord: "",
  pageURL: "tarn-local://app/index.html#/new",
  selectionText: "",
  x: 4,
  y: 2,
};
const read = ({ label, type }: MenuItemConstructorOptions) => label ?? (type === "separator" ? "—" : "");

test.each([
  ["nothing", {}, []],
  ["a selection", { selectionText: " a word " }, ["Look Up “a word”", "—", "Copy"]],
  ["a link", { linkURL: "https://example.com/" }, ["Copy Link"]],
  ["a link within the page", { linkURL: "tarn-local://app/index.html#/settings" }, []],
  ["a picture", { hasImageContents: true }, ["Copy Image"]],
  ["a text field", { isEditable: true }, ["Cut", "Copy", "Paste"]],
  [
    "a misspelled word",
    { isEditable: true, misspelledWord: "wrod", dictionarySuggestions: ["word", "rod"] },
    ["word", "rod", "—", "Cut", "Copy", "Paste"],
  ],
])("a right click on %s", (_what, clicked, items) => {
  expect(contextMenu({ ...nothing, ...clicked }, page, "darwin").map(read)).toEqual(items);
});

test("a correction takes the place of the word", () => {
  // Corrections form the first group, so the first item is the suggested word.
  const [first] = contextMenu({ ...nothing, misspelledWord: "wrod", dictionarySuggestions: ["word"] }, page, "linux");
  (first!.click as () => void)();
  expect(page.replaceMisspelling).toHaveBeenCalledExactlyOnceWith("word");
});
