import { constants, copyFileSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";

const PARSERS = "@vscode/tree-sitter-wasm/wasm";

/** Lays the programs and parsers that the tools need beside the engine's program, from the installed packages. */
export function copyToolFiles(modulesDir: string, engineDir: string): void {
  copyToolPrograms(modulesDir, engineDir, `${process.platform}-${process.arch}`);
  const parsers = readdirSync(join(modulesDir, PARSERS)).filter((name) => /\.(?:js|wasm)$/.test(name));
  copyInto(
    join(engineDir, "tree-sitter"),
    parsers.map((name) => join(modulesDir, PARSERS, name)),
  );
  // Their script would be read as a module where the folders above are a package of modules.
  writeFileSync(join(engineDir, "tree-sitter/package.json"), '{ "type": "commonjs" }\n');
}

/** The programs alone, for a machine such as "darwin-arm64". */
export function copyToolPrograms(modulesDir: string, engineDir: string, machine: string): void {
  const astGrep = `@ast-grep/cli-${machine}${machine.startsWith("linux") ? "-gnu" : ""}/ast-grep`;
  const programs = [`@vscode/ripgrep-${machine}/bin/rg`, astGrep];
  copyInto(
    join(engineDir, "bin"),
    programs.map((path) => join(modulesDir, path)),
  );
}

function copyInto(folder: string, files: readonly string[]): void {
  mkdirSync(folder, { recursive: true });
  for (const file of files) copyFileSync(file, join(folder, basename(file)), constants.COPYFILE_FICLONE);
}
