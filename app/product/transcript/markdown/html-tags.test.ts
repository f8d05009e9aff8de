/*
 * Checks what is left of a single tag within a line: a break, a span's colours without its other
 * styles, or no words at all where the style names an address.
 */
import { expect, test } from "vitest";
import { readHtml } from "./html-tags.ts";

const text = (value: string) => ({ kind: "text", text: value });

test.each([
  ["<br/>", { kind: "break" }],
  ['<span style="color: #b45309">', { kind: "coloured", style: { color: "#b45309" } }],
  [
    "<span style='background: rgb(1 2 3 / 50%) !important; font-size: 90px'>",
    { kind: "coloured", style: { backgroundColor: "rgb(1 2 3 / 50%)" } },
  ],
  ['<span style="background: url(https://example.com/seen)">', text("")],
  ['<span style="color: var(--x, url(//example.com))">', text("")],
])("%s leaves %o", (html, left) => {
  expect(readHtml(html, { paired: new Set(["span"]), isBlock: false })).toEqual(left);
});
