/*
 * Drives useFullscreenFocus without a browser: a plain object takes the place of the document, and
 * elements are known by their names. Giving the focus writes a name into activeElement, and the
 * block's contains looks that name up in a list. Flipping the ref and waiting a tick then shows
 * where the focus went and which attributes the block gets.
 */
import { afterEach, expect, test, vi } from "vitest";
import { nextTick, ref, shallowRef } from "vue";
import { useFullscreenFocus } from "./fullscreen-focus.ts";

afterEach(() => vi.unstubAllGlobals());

/** A block with the names of what is inside it, and a page in which one element has the focus. */
function open(focused: string, inside: string[]) {
  const page = { activeElement: focused };
  vi.stubGlobal("document", page);
  const element = (name: string) => ({ focus: () => (page.activeElement = name) });
  const block = {
    ...element("block"),
    contains: (name: string) => inside.includes(name),
    querySelector: () => (inside.includes("toggle") ? element("toggle") : null),
  };
  const fullscreen = ref(false);
  const { fullscreenAttrs } = useFullscreenFocus(
    shallowRef(block as unknown as HTMLElement),
    fullscreen,
    () => "Diagram",
  );
  return { page, fullscreen, fullscreenAttrs };
}

// The last row has no toggle: the block itself takes the focus, and leaving moves nothing, so it
// stays there.
test.each([
  ["composer", ["toggle", "zoom"], "toggle", "toggle"],
  ["zoom", ["toggle", "zoom"], "zoom", "toggle"],
  ["composer", [], "block", "block"],
])("from %s, a block with %o takes the focus at %s and leaves it at %s", async (before, inside, entered, left) => {
  const { page, fullscreen, fullscreenAttrs } = open(before, inside);
  fullscreen.value = true;
  await nextTick();
  expect(page.activeElement).toBe(entered);
  expect(fullscreenAttrs.value).toEqual({ role: "dialog", "aria-modal": "true", "aria-label": "Diagram" });
  fullscreen.value = false;
  await nextTick();
  expect(page.activeElement).toBe(left);
  expect(fullscreenAttrs.value).toEqual({});
});
