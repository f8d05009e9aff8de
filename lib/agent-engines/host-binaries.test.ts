/*
 * Checks how a program is picked from a search path by its version answer, how long that answer is
 * kept, and which tools are reported for an engine folder. Small shell scripts in temporary
 * folders play the programs, while the last test copies and runs the real ones. Answers are kept
 * per names and path for the life of the process, so each test needs a fresh folder to get a key
 * of its own.
 */
import { execFileSync } from "node:child_process";
import { chmod, mkdir, writeFile } from "node:fs/promises";
import { join, relative } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { Symbols } from "./engine/tools/symbols.ts";
import { hostAstGrepBinary } from "./host-binaries.ts";
import { copyToolFiles } from "./host-tool-files.ts";
import { hostSharedToolAvailability } from "./host-tools.ts";

/** Puts a program into a folder that gives this answer to everything. */
async function install(folder: string, name: string, answer: string, mode = 0o755): Promise<string> {
  await mkdir(folder, { recursive: true });
  // `cat` returns only at the end of input, so the script answers only a caller that closes the
  // program's stdin; otherwise the version request would run into its 3-second limit.
  await writeFile(join(folder, name), `#!/bin/sh\ncat\necho "${answer}"\n`);
  await chmod(join(folder, name), mode);
  return join(folder, name);
}

test("a program is found by what it says it is", async () => {
  const root = await temporaryFolder();
  const [a, b, c, d] = ["a", "b", "c", "d"].map((name) => join(root, name)) as [string, string, string, string];
  await install(a, "sg", "sg from the shadow tools 4.1");
  await install(b, "ast-grep", "ast-grep 0.40.0", 0o644);
  await mkdir(join(c, "ast-grep"), { recursive: true });
  const real = await install(c, "sg", "ast-grep 0.40.0");
  await install(d, "ast-grep", "ast-grep 0.41.0");
  // The relative and empty entries are dropped first, or 0.41.0 from d would win. Then a/sg gives
  // the wrong answer, b/ast-grep may not be executed, and c/ast-grep is a folder, which leaves
  // c/sg; d is not reached.
  expect(await hostAstGrepBinary([relative(process.cwd(), d), "", a, b, c, d].join(":"))).toBe(real);
});

test("what was not found is not looked for again", async () => {
  const folder = await temporaryFolder();
  expect(await hostAstGrepBinary(folder)).toBeNull();
  await install(folder, "sg", "ast-grep 0.40.0");
  // A missing file is a plain failure, not a late answer, so the stored null stays although the
  // program is there now.
  expect(await hostAstGrepBinary(folder)).toBeNull();
});

test("what was too busy to answer is asked again", async () => {
  const folder = await temporaryFolder();
  const program = join(folder, "sg");
  // Only the first start sleeps, as the marker file exists from then on. `exec` makes the time
  // limit's kill hit the sleep itself, and the full path is needed because the program's PATH
  // holds nothing but this folder.
  const script = '[ -e "$0.asked" ] || { : >"$0.asked"; exec /bin/sleep 600; }\necho "ast-grep 0.40.0"';
  await writeFile(program, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  expect(await hostAstGrepBinary(folder)).toBeNull();
  // The kill at the time limit removed the stored answer, so this call searches anew.
  await expect.poll(() => hostAstGrepBinary(folder)).toBe(program);
});

test("symbols are indexed only with all parser files", async () => {
  const engineDir = await temporaryFolder();
  const env = { PATH: "", TARN_NODE_ENGINE_MCP_DIR: engineDir };
  await mkdir(join(engineDir, "tree-sitter"));
  const available = [];
  for (const file of ["tree-sitter.js", "tree-sitter.wasm", "tree-sitter-typescript.wasm"]) {
    // Asked before each write, so the three readings see 0, 1 and 2 files. Empty files will do,
    // since only their existence is tested.
    available.push((await hostSharedToolAvailability(env)).symbolSearch);
    await writeFile(join(engineDir, "tree-sitter", file), "");
  }
  expect(available).toEqual([false, false, false]);
  expect(await hostSharedToolAvailability(env)).toEqual({ symbolSearch: true, structuralEdit: false });
});

test("the engine's program comes with all that its tools need", async () => {
  const engineDir = await temporaryFolder();
  copyToolFiles(join(import.meta.dirname, "../../node_modules"), engineDir);
  const env = { PATH: "", TARN_NODE_ENGINE_MCP_DIR: engineDir };
  expect(await hostSharedToolAvailability(env)).toEqual({ symbolSearch: true, structuralEdit: true });
  const versions = ["rg", "ast-grep"].map((name) =>
    execFileSync(join(engineDir, "bin", name), ["--version"], { encoding: "utf8" }),
  );
  expect(versions).toEqual([expect.stringMatching(/^ripgrep \d/), expect.stringMatching(/^ast-grep \d/)]);
  // As beside the sources, whose package is one of modules.
  await writeFile(join(engineDir, "package.json"), '{ "type": "module" }');
  // The package.json that copyToolFiles put into tree-sitter is nearer than the one just written,
  // so Node still reads the script there as CommonJS.
  const symbols = await Symbols.open(join(engineDir, "tree-sitter"));
  expect(await symbols.find("a.ts", "const boots = 1;", /boots/g)).toHaveLength(1);
});
