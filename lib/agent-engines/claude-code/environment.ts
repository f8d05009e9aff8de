import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { type Environment, type SourceEnvironment, setVariables } from "../account-environment.ts";
import { agentEnvironment } from "../agent-environment.ts";
import { searchFolders } from "../host-binaries.ts";
import { CLAUDE_CODE_API_KEY_VARIABLES } from "../key-variables.ts";

const CLAUDE_CODE_ISOLATION_ENV = {
  CLAUDE_CODE_DISABLE_AUTO_MEMORY: "1",
  // Our tools are loaded at the start, not behind a search for tools.
  ENABLE_TOOL_SEARCH: "false",
  CLAUDE_CODE_DISABLE_ADVISOR_TOOL: "1",
  CLAUDE_CODE_ENABLE_AWAY_SUMMARY: "0",
  CLAUDE_CODE_DISABLE_CLAUDE_MDS: "1",
  // The connectors of the person's account stay out.
  ENABLE_CLAUDEAI_MCP_SERVERS: "false",
  // Its own default, pinned so that no remote setting moves it.
  MAX_MCP_OUTPUT_TOKENS: "25000",
  // Our tools have limits of their own. Its limits count the time in which the machine sleeps.
  CLAUDE_CODE_MCP_TOOL_IDLE_TIMEOUT: "0",
};

/** Under this name Claude Code reaches the workspace tools. */
export const WORKSPACE_MCP_SERVER = "tarn_workspace";

/** More than any tool takes, also when the machine sleeps in the middle of it. */
export const MCP_TOOL_TIMEOUT_MS = 7 * 24 * 60 * 60_000;

/**
 * Says that Claude Code runs on an API key, and lets the variables of one through. Without it a key in the shell could hide a
 * missing subscription.
 */
export const USE_API_KEY = "TARN_CLAUDE_CODE_USE_API_KEY";

/** The Claude Code program that the person named, or that is installed in one of its usual places or on the search path. */
export function findClaudeCodeBinary(env: SourceEnvironment): string | null {
  const home = homedir();
  const usual = [
    join(home, ".local/bin/claude"),
    join(home, ".claude/local/claude"),
    "/opt/homebrew/bin/claude",
    "/usr/local/bin/claude",
    ...searchFolders(env["PATH"]).map((folder) => join(folder, "claude")),
  ];
  return env["TARN_CLAUDE_CODE_BIN"] || (usual.find((path) => existsSync(path)) ?? null);
}

/** The whole environment of a Claude Code process. */
export function buildClaudeCodeEnvironment(binary: string, source: SourceEnvironment = process.env): Environment {
  const keys = source[USE_API_KEY] === "1" ? CLAUDE_CODE_API_KEY_VARIABLES : [];
  return {
    ...agentEnvironment(binary, source, ["CLAUDE_CONFIG_DIR"]),
    ...CLAUDE_CODE_ISOLATION_ENV,
    MCP_TOOL_TIMEOUT: `${MCP_TOOL_TIMEOUT_MS}`,
    ...setVariables(Object.fromEntries(keys.map((name) => [name, source[name]]))),
  };
}
