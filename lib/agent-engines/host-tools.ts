import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import type { SourceEnvironment } from "./account-environment.ts";
import { hostAstGrepBinary } from "./host-binaries.ts";

const SYMBOL_INDEX_WASM_FILES = ["tree-sitter.js", "tree-sitter.wasm", "tree-sitter-typescript.wasm"];

/** Which tools a run in the person's own folder can have, since this machine has what they need. */
export type HostToolAvailability = { symbolSearch: boolean; structuralEdit: boolean };

export async function hostSharedToolAvailability(env: SourceEnvironment): Promise<HostToolAvailability> {
  return {
    symbolSearch: hostTreeSitterWasmDir(env) !== null,
    structuralEdit: hasOwnAstGrep(env) || (await hostAstGrepBinary(env["PATH"] ?? "")) !== null,
  };
}

/** The folder of the programs that come with the engine, for machines that lack them. */
export function toolProgramsDir({ TARN_NODE_ENGINE_MCP_DIR: engineDir }: SourceEnvironment): string | null {
  return engineDir ? join(engineDir, "bin") : null;
}

function hasOwnAstGrep(env: SourceEnvironment): boolean {
  const folder = toolProgramsDir(env);
  return folder !== null && existsSync(join(folder, "ast-grep"));
}

/** The folder of the parsers that index symbols: a named one, the engine's, or the one beside this program. */
export function hostTreeSitterWasmDir(env: SourceEnvironment): string | null {
  const { TARN_TREE_SITTER_WASM: named, TARN_NODE_ENGINE_MCP_DIR: engineDir } = env;
  const program = process.argv[1];
  const folders = [
    named,
    engineDir && join(engineDir, "tree-sitter"),
    program && join(dirname(program), "tree-sitter"),
  ];
  const isComplete = (folder: string) => SYMBOL_INDEX_WASM_FILES.every((file) => existsSync(join(folder, file)));
  return folders.find((folder) => folder && isComplete(folder)) ?? null;
}
