/*
 * Checks that a readable or unparsable colour comes back unchanged, and that others move toward
 * black or white with their alpha digits kept.
 */
import { expect, test } from "vitest";
import { ensureContrast } from "./readable-colour.ts";

// Each step is a twentieth of the way: 0x77 is 119, and 119 − 119 / 20 rounds to 113, which is
// 0x71.
test.each([
  ["readable already", "#0000FF", ["#ffffff"], undefined, "#0000FF"],
  ["one step toward black", "#777777", ["#ffffff"], undefined, "#717171"],
  ["toward white on dark ground, with its alpha", "#33333380", ["#000000"], undefined, "#7a7a7a80"],
  ["readable on every ground", "#808080", ["#ffffff", "#dddddd"], undefined, "#606060"],
  ["no step is enough", "#80808040", ["#000000", "#ffffff"], undefined, "#00000040"],
  ["a ratio of one's own", "#777777", ["#ffffff"], 3, "#777777"],
  ["an unknown background", "#ffffff", ["#ffffff", "white"], undefined, "#ffffff"],
  ["an unknown colour", "oklch(1 0 0)", ["#ffffff"], undefined, "oklch(1 0 0)"],
])("%s", (_name, colour, backgrounds, ratio, readable) => {
  expect(ensureContrast(colour, backgrounds, ratio)).toBe(readable);
});
