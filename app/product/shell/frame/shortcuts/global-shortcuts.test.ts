/*
 * Checks the shortcut matcher without a browser. Small classes stand in for the DOM's element
 * types, and each row of the table turns a string of keys into a press on one of three targets.
 * Every press is then repeated as composed and as already handled, when it must mean nothing.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { matchGlobalShortcut } from "./global-shortcuts.ts";

/**
 * `closest` finds nothing here, whatever the selector. The terminal answers with itself, as though
 * it stood in any element that is asked for.
 */
class Page {
  closest = (): unknown => null;
}
class TextArea extends Page {}
class Terminal extends Page {
  override closest = () => this;
}
beforeAll(() => {
  vi.stubGlobal("Element", Page);
  vi.stubGlobal("HTMLElement", Page);
  vi.stubGlobal("HTMLInputElement", class {});
  vi.stubGlobal("HTMLTextAreaElement", TextArea);
});
afterAll(() => vi.unstubAllGlobals());

const [page, text, terminal] = [new Page(), new TextArea(), new Terminal()];

// Columns are keys, state, target and action. Control+K in a text shows the difference between
// platforms: on a Mac it stays with the text, elsewhere it opens the palette.
test.each([
  ["meta+k", { mac: true }, page, "toggle-palette"],
  ["ctrl+shift+K", { mac: true }, text, "toggle-palette"],
  ["ctrl+k", { mac: true }, text, null],
  ["ctrl+k", { mac: true }, page, "toggle-palette"],
  ["ctrl+k", { mac: false }, text, "toggle-palette"],
  ["meta+k", { mac: true }, terminal, null],
  ["k", { mac: true }, page, null],
  ["meta+n", { mac: true }, text, "new-thread"],
  ["ctrl+n", { mac: true }, page, null],
  ["ctrl+n", { mac: false }, page, "new-thread"],
  ["ctrl+shift+N", { mac: false }, page, null],
  ["ctrl+a", { mac: true }, page, "arm-prefix"],
  ["ctrl+a", { mac: true }, text, null],
  ["ctrl+a", { mac: true }, terminal, null],
  ["ctrl+shift+A", { mac: true }, page, null],
  ["s", { mac: true, prefixArmed: true }, page, "toggle-palette"],
  ["s", { mac: true, prefixArmed: true }, text, null],
  ["ctrl+s", { mac: true, prefixArmed: true }, page, null],
  ["ctrl+a", { mac: true, prefixArmed: true }, page, null],
  ["meta+k", { mac: true, prefixArmed: true }, page, "toggle-palette"],
])(
  "%s with %o on %o means %s",
  (keys, { mac, prefixArmed = false }: { mac: boolean; prefixArmed?: boolean }, target, action) => {
    // The last part is the key. A capital comes with Shift, as a browser reports it.
    const held = keys.split("+");
    const press = {
      key: held.at(-1)!,
      metaKey: held.includes("meta"),
      ctrlKey: held.includes("ctrl"),
      altKey: held.includes("alt"),
      shiftKey: held.includes("shift"),
      defaultPrevented: false,
      isComposing: false,
      target: target as unknown as EventTarget,
    };
    expect(matchGlobalShortcut(press, { mac, prefixArmed })).toBe(action);
    expect(matchGlobalShortcut({ ...press, isComposing: true }, { mac, prefixArmed })).toBeNull();
    expect(matchGlobalShortcut({ ...press, defaultPrevented: true }, { mac, prefixArmed })).toBeNull();
  },
);
