/*
 * Checks how long the kept copies of the engine's program last when the application is replaced in
 * place, using real folders.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { keepEngineProgram } from "./kept-engine.ts";

test("the engine's program outlives the next update of the application, and no longer", async () => {
  const folder = await temporaryFolder();
  const dataDir = join(folder, "data");
  const log = vi.fn();
  // Each version replaces the one before at the same path, as an update would.
  const install = (version: string) => {
    const program = join(folder, "Tarnwick.app/node-engine");
    rmSync(program, { recursive: true, force: true });
    mkdirSync(program, { recursive: true });
    writeFileSync(join(program, "engine.cjs"), version);
    return keepEngineProgram(program, dataDir, log);
  };
  const first = install("1");
  const second = install("two");
  expect([first, second].map((copy) => readFileSync(join(copy, "engine.cjs"), "utf8"))).toEqual(["1", "two"]);
  // Keeping an unchanged program again gives back the copy that exists.
  expect(keepEngineProgram(join(folder, "Tarnwick.app/node-engine"), dataDir, log)).toBe(second);
  install("three");
  // Three versions were installed and two copies are left. The second is still readable, so the
  // first has gone.
  expect(readdirSync(join(dataDir, "engine-programs"))).toHaveLength(2);
  expect(readFileSync(join(second, "engine.cjs"), "utf8")).toBe("two");
  expect(log).not.toHaveBeenCalled();
});
