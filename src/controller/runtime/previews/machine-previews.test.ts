/*
 * Checks which of the present programs `findCaddyBinary` picks, and how `previewSlug` keeps a
 * preview's name apart from the window's.
 */
import { expect, test } from "vitest";
import { findCaddyBinary, previewSlug } from "./machine-previews.ts";

// The relative `bin` comes first in PATH, yet it is passed over, even when nothing else is there.
test.each([
  [["/app/caddy/caddy", "/usr/bin/caddy"], "/app/caddy/caddy"],
  [["/usr/bin/caddy", "bin/caddy"], "/usr/bin/caddy"],
  [["/opt/homebrew/bin/caddy"], "/opt/homebrew/bin/caddy"],
  [["bin/caddy"], null],
])("of %j, previews use %s", (present, found) => {
  expect(findCaddyBinary({ PATH: "bin:/usr/bin" }, "/app", (path) => present.includes(path))).toBe(found);
});

// `app` would share the host `app.localhost` with the window, so it gets a suffix; under
// `tarn-local:` it does not.
test.each([
  ["shop--", "http://app.localhost", "shop"],
  ["app", "http://app.localhost", "app-project"],
  ["app", "tarn-local://app", "app"],
])("previews of the project %s beside the window %s are named after %s", (slug, windowOrigin, expected) => {
  expect(previewSlug(slug, windowOrigin)).toBe(expected);
});
