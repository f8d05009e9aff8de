/*
 * Checks copyText by its result and by the toasts that vue-sonner holds, with a stub in place of
 * the clipboard.
 */
import { afterEach, expect, test, vi } from "vitest";
import { toast as stack } from "vue-sonner";
import { copyText } from "./copy-text.ts";

afterEach(() => void vi.unstubAllGlobals());

const titles = () => stack.getToasts().map((shown) => "componentProps" in shown && shown.componentProps?.content.title);

test("a copy without notes is silent, but not when the clipboard refuses it", async () => {
  const writeText = vi.fn(() => Promise.resolve());
  vi.stubGlobal("navigator", { clipboard: { writeText } });
  expect(await copyText("src/main.ts")).toBe(true);
  expect(titles()).toEqual([]);

  // Refuses one write only. Without a failure note, the title is the general one.
  writeText.mockRejectedValueOnce(new DOMException("Not allowed.", "NotAllowedError"));
  expect(await copyText("src/main.ts")).toBe(false);
  expect(titles()).toEqual(["Could not copy"]);
});
