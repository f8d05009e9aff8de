import { constants, copyFileSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";

/** Lays the programs and parsers that the tools need beside the engine's program, from the installed packages. */
export function copyToolFiles(modulesDir: string, engineDir: string): void {
  const machine = `${process.platform}-${process.arch}`;
  const parsers = "@vscode/tree-sitter-wasm/wasm";
  const files: Record<string, string[]> = {
    bin: [
      `@vscode/ripgrep-${machine}/bin/rg`,
      `@ast-grep/cli-${machine}${process.platform === "linux" ? "-gnu" : ""}/ast-grep`,
    ],
    "tree-sitter": readdirSync(join(modulesDir, parsers))
      .filter((name) => /\.(?:js|wasm)$/.test(name))
      .map((name) => `${parsers}/${name}`),
  };
  for (const [folder, paths] of Object.entries(files)) {
    mkdirSync(join(engineDir, folder), { recursive: true });
    for (const path of paths)
      copyFileSync(join(modulesDir, path), join(engineDir, folder, basename(path)), constants.COPYFILE_FICLONE);
  }
  // Their script would be read as a module where the folders above are a package of modules.
  writeFileSync(join(engineDir, "tree-sitter/package.json"), '{ "type": "commonjs" }\n');
}
