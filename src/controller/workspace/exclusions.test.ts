/*
 * Checks which paths of a workspace are left out and for what reason, and how workspace paths map
 * to repositories and back. The exclusion tests share one checkpoint, whose entries change the
 * outcome for some paths, so altering it can shift several rows of the table.
 */
import { expect, test } from "vitest";
import { inCheckpoint, ruleExclusion } from "./exclusions.ts";
import { pathInRepo, repoDirOf, workspacePathOf } from "./repo-paths.ts";

const version = { hash: "", mode: 0o644 };
const checkpoint = {
  files: {
    "dist/kept.js": version,
    "node_modules/kept/a.js": version,
    "app/.env": version,
    "gone.ts": null,
    ".git/config": version,
  },
  excludedRoots: ["lib/nested"],
};

// The checkpoint lets `app/.env` through while `.env` is ignored, but it doesn't do so for
// `.git/config`. Nor does a kept file open its folder: `node_modules/kept/new.js` stays out.
test.each([
  ["src/app.ts", null],
  [".artifacts/page.html", "artifacts"],
  [".tarn/logs/app.log", "tarn-scaffolding"],
  ["src/.tarn-edit-1", "tarn-scaffolding"],
  [".tarn/apps.yml", null],
  [".git/config", "dependencies-or-git"],
  ["node_modules/a/index.js", "dependencies-or-git"],
  ["app/dist/new.js", null],
  ["dist/kept.js", null],
  ["dist/new.js", null],
  ["dist/node_modules/a.js", "dependencies-or-git"],
  ["node_modules/kept/new.js", "dependencies-or-git"],
  // A script, not a folder.
  ["bin/venv", null],
  [".env", "ignored"],
  ["app/.env", null],
  [".env.example", null],
  ["lib/nested", "nested-repository"],
  ["lib/nested/file", "nested-repository"],
  ["lib/nested-too/file", null],
])("%s is left out as %s", (path, reason) => {
  expect(ruleExclusion(path, checkpoint)).toBe(reason);
});

test("the copy starts with the files that it names, whatever they are called", () => {
  // `constructor` is a name that plain objects inherit, so a lookup that isn't limited to own keys
  // would find it. `gone.ts` counts despite its null.
  const paths = ["dist/kept.js", "gone.ts", "other.ts", "constructor"];
  expect(paths.filter((path) => inCheckpoint(checkpoint, path))).toEqual(["dist/kept.js", "gone.ts"]);
});

test("a workspace path belongs to the repository whose folder it lies in", () => {
  const dirs = ["app", "lib"];
  // The folder `app` itself belongs to the outer repository, and `application/a` only shares its
  // first letters.
  expect(["app/src/a", "app", "application/a", "src/app/a"].map((path) => repoDirOf(dirs, path))).toEqual([
    "app",
    "",
    "",
    "",
  ]);
  expect([pathInRepo("app", "app/src/a"), pathInRepo("", "app/a")]).toEqual(["src/a", "app/a"]);
  expect(() => pathInRepo("app", "lib/a")).toThrow("lib/a is not in app.");
  expect([workspacePathOf("app", "src/a"), workspacePathOf("", "a")]).toEqual(["app/src/a", "a"]);
});
