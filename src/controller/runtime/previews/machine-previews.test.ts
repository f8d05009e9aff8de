import { expect, test } from "vitest";
import { findCaddyBinary } from "./machine-previews.ts";

test.each([
  [["/app/caddy/caddy", "/usr/bin/caddy"], "/app/caddy/caddy"],
  [["/usr/bin/caddy", "bin/caddy"], "/usr/bin/caddy"],
  [["/opt/homebrew/bin/caddy"], "/opt/homebrew/bin/caddy"],
  [["bin/caddy"], null],
])("of %j, previews use %s", (present, found) => {
  expect(findCaddyBinary({ PATH: "bin:/usr/bin" }, "/app", (path) => present.includes(path))).toBe(found);
});
