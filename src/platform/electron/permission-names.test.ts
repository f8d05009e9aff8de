/*
 * Covers the translation of media types into device names, including an unknown or empty list,
 * which leaves the permission's own name.
 */
import { expect, test } from "vitest";
import { permissionNames } from "./permission-names.ts";

test.each([
  ["media", ["audio"], ["microphone"]],
  ["media", ["video", "audio"], ["camera", "microphone"]],
  ["media", ["unknown"], ["media"]],
  ["media", [], ["media"]],
  ["display-capture", ["audio"], ["display-capture"]],
])("%s for %j is asked for as %j", (permission, media, names) => {
  expect(permissionNames(permission, media)).toEqual(names);
});
