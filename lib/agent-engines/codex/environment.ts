import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { Environment, SourceEnvironment } from "../account-environment.ts";
import { agentEnvironment } from "../agent-environment.ts";
import { searchFolders } from "../host-binaries.ts";

/** The Codex program that the person named, or that is installed in one of its usual places or on the search path. */
export function findCodexBinary(env: SourceEnvironment): string | null {
  const home = homedir();
  const usual = [
    join(home, ".local/bin/codex"),
    join(home, ".codex/bin/codex"),
    "/opt/homebrew/bin/codex",
    "/usr/local/bin/codex",
    ...searchFolders(env["PATH"]).map((folder) => join(folder, "codex")),
  ];
  return env["TARN_CODEX_BIN"] || (usual.find((path) => existsSync(path)) ?? null);
}

/** The whole environment of a Codex process. With `home`, Codex keeps everything there instead of at the person's. */
export function buildCodexEnvironment(binary: string, source: SourceEnvironment, home?: string): Environment {
  return {
    ...agentEnvironment(binary, source, ["CODEX_HOME", "CODEX_SQLITE_HOME"]),
    ...(home !== undefined && { CODEX_HOME: home, CODEX_SQLITE_HOME: home }),
  };
}
