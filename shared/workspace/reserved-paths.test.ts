/*
 * Runs one table of paths through the scaffold, reserved and hidden checks, and a list of names
 * through the check for environment files.
 */
import { expect, test } from "vitest";
import { isEnvFile } from "./global-gitignore.ts";
import { hiddenPath, isTarnScaffoldPath, reservedPath } from "./reserved-paths.ts";

// Near misses stand beside the hits: `.tarn/logs.md` only begins like the folder `.tarn/logs`, and
// `app/.artifacts` does not lie at the root. Git's folder is hidden without being reserved.
test.each([
  // path, scaffold, reserved, hidden
  ["src/app.ts", false, false, false],
  [".tarn", false, false, false],
  [".tarn/apps.yml", false, false, false],
  [".tarn/logs", true, true, true],
  [".tarn/logs/app.log", true, true, true],
  [".tarn/set-aside/.env", true, true, true],
  [".tarn/logs.md", false, false, false],
  [".tarn/start.sh", true, true, true],
  [".tarn/scripts/start.sh", false, false, false],
  [".tarn/supabase-bindings.json", true, true, true],
  ["app/.tarn/logs", false, false, false],
  ["app/.tarn-edit-1", false, true, true],
  [".tarn-old/file", false, true, true],
  [".artifacts", false, true, true],
  [".artifacts/page.html", false, true, true],
  ["app/.artifacts", false, false, false],
  [".artifacts.md", false, false, false],
  ["app/.GIT/config", false, false, true],
  ["app/.g\u200cit/config", false, false, true],
  [".Tarn/Logs/app.log", true, true, true],
  [".Artifacts/page.html", false, true, true],
  [".gitignore", false, false, false],
])("%s: scaffold %s, reserved %s, hidden %s", (path, scaffold, reserved, hidden) => {
  // One comparison for all three answers shows at once which of them differ in a failing row.
  expect([isTarnScaffoldPath(path), reservedPath(path), hiddenPath(path)]).toEqual([scaffold, reserved, hidden]);
});

test("a file of settings and secrets is told by its name", () => {
  // `.env.example` is left out, yet `.env.example.local` counts as a file with secrets.
  const names = [".env", ".env.local", ".ENV.Production", ".env.example.local", ".env.example", ".envrc", "a.env"];
  expect(names.filter(isEnvFile)).toEqual([".env", ".env.local", ".ENV.Production", ".env.example.local"]);
});
