import { mkdirSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { inspectBundle } from "./engine-bundle.ts";

test("an engine program is stale when its sources are newer", async () => {
  const root = await temporaryFolder();
  const write = (path: string, time: number) => {
    mkdirSync(join(root, path, ".."), { recursive: true });
    writeFileSync(join(root, path), "");
    utimesSync(join(root, path), time, time);
  };
  const enginePath = join(root, "engine.cjs");
  const state = () => inspectBundle(enginePath, root).state;
  expect(state()).toBe("missing");

  write("engine.cjs", 100);
  write("lib/a/tool.ts", 99);
  for (const path of [
    "lib/a/tool.test.ts",
    "lib/node_modules/x/x.js",
    "shared/.cache/x.ts",
    "shared/x.png",
    "src/a.ts",
  ])
    write(path, 101);
  expect(state()).toBe("ready");

  write("shared/a/b/prompt.md", 101);
  expect(state()).toBe("stale");
  expect(inspectBundle(enginePath, null)).toMatchObject({ state: "ready", builtAt: 100_000 });
});
