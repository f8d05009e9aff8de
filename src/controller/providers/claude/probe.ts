import { spawn } from "node:child_process";
import { once } from "node:events";
import { open, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { SourceEnvironment } from "#lib/agent-engines/account-environment.ts";
import { runAgentCommand } from "#lib/agent-engines/agent-command.ts";
import { buildClaudeCodeEnvironment } from "#lib/agent-engines/claude-code/environment.ts";
import { filledTextOf, parseFields } from "#lib/agent-engines/loose-json.ts";
import { inFolderOfItsOwn } from "#lib/agent-engines/own-folder.ts";
import { timeLimit } from "#shared/time-limit.ts";

const HELP_TIMEOUT_MS = 5_000;
/** With them a run has none of the person's own settings, commands and tool servers. */
const REQUIRED_ISOLATION_FLAGS = ["--setting-sources", "--disable-slash-commands", "--strict-mcp-config"];
/** How Claude Code names the sign-in with a Claude account. */
const SUBSCRIPTION_METHOD = "claude.ai";
const KEY_HELPER_METHOD = "api_key_helper";

export type ClaudeCodeProbe = { state: "compatible" | "unsupported" | "error"; version?: string };

/** Finds out whether a Claude Code program can run isolated. */
export async function probeClaudeCode(binary: string, source: SourceEnvironment): Promise<ClaudeCodeProbe> {
  const env = buildClaudeCodeEnvironment(binary, source);
  const [named, help] = await Promise.all([
    runAgentCommand({ binary, args: ["--version"], env }),
    readClaudeCodeHelp(binary, env),
  ]);
  if (!named.ok || help === null) return { state: "error" };
  const isCompatible = REQUIRED_ISOLATION_FLAGS.every((flag) => help.includes(flag));
  return { state: isCompatible ? "compatible" : "unsupported", ...(named.stdout && { version: named.stdout }) };
}

/** The whole help text, or null. It goes into a file, because Claude Code cuts it short in a pipe. */
function readClaudeCodeHelp(binary: string, env: Record<string, string>): Promise<string | null> {
  const late = timeLimit(HELP_TIMEOUT_MS);
  return inFolderOfItsOwn("claude-probe", async (folder) => {
    const path = join(folder, "help.txt");
    await using file = await open(path, "w", 0o600);
    const stdio: ["ignore", number, "ignore"] = ["ignore", file.fd, "ignore"];
    const child = spawn(binary, ["--help"], { env, stdio, signal: late, killSignal: "SIGKILL" });
    const [code] = await once(child, "close");
    return code === 0 ? readFile(path, "utf8") : null;
  }).catch(() => {
    late.throwIfAborted();
    return null;
  });
}

export type ClaudeSignIn = {
  kind: "signed-out" | "subscription" | "api-key" | "other" | "unverified";
  subscriptionType: string | null;
};

/** How Claude Code is signed in for a run that starts with this environment. */
export async function probeClaudeCodeSignIn(binary: string, source: SourceEnvironment): Promise<ClaudeSignIn> {
  // Runs leave out the person's settings, where a key would hide their subscription.
  const status = await readSignIn(binary, source, ["--setting-sources", ""]);
  if (!status) return { kind: "unverified", subscriptionType: null };
  return {
    kind: status["loggedIn"] === true ? (KINDS.get(status["authMethod"]) ?? "other") : "signed-out",
    subscriptionType: filledTextOf(status["subscriptionType"]) ?? null,
  };
}

/** Whether a program that the person's settings name gives Claude Code its key. Runs leave those settings out. */
export async function hasKeyHelper(binary: string, source: SourceEnvironment): Promise<boolean> {
  return (await readSignIn(binary, source))?.["authMethod"] === KEY_HELPER_METHOD;
}

async function readSignIn(binary: string, source: SourceEnvironment, options: readonly string[] = []) {
  const env = buildClaudeCodeEnvironment(binary, source);
  // Signed out, it answers as well, and exits with an error.
  const { stdout } = await runAgentCommand({ binary, args: [...options, "auth", "status", "--json"], env });
  return parseFields(stdout);
}

const KINDS = new Map<unknown, "subscription" | "api-key">([
  [SUBSCRIPTION_METHOD, "subscription"],
  ["api_key", "api-key"],
  // A gateway's token.
  ["oauth_token", "api-key"],
  [KEY_HELPER_METHOD, "api-key"],
]);
