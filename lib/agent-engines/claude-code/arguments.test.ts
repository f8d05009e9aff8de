/*
 * Pins the command line and the environment with which Claude Code is started by comparing the
 * built values; no process runs, and the named files are not read.
 */
import { expect, test } from "vitest";
import { buildClaudeCodeArgs, type ClaudeCodeRun } from "./arguments.ts";
import { buildClaudeCodeEnvironment } from "./environment.ts";

const run = (more: Partial<ClaudeCodeRun>) =>
  buildClaudeCodeArgs({ model: "opus", promptFile: "/prompt", mcpFile: "/mcp", ...more });

test("a run has our tools and no others", () => {
  const args = run({ permissionPolicy: "allowlist", mcpServers: ["tarn_workspace", "linear"], streamJsonInput: true });
  // The two double spaces are the empty arguments of --tools and --setting-sources.
  expect(args.join(" ")).toBe(
    "-p --model opus --input-format stream-json --output-format stream-json --verbose --include-partial-messages " +
      "--append-system-prompt-file /prompt --tools  --setting-sources  --disable-slash-commands --strict-mcp-config " +
      "--mcp-config /mcp --permission-mode dontAsk --allowedTools mcp__tarn_workspace__*,mcp__linear__* " +
      "--no-session-persistence",
  );
});

test("the highest effort brings Claude Code's own workflows", () => {
  const args = run({ effort: "ultracode", permissionPolicy: "allowlist", mcpServers: ["a"], replayUserMessages: true });
  const argumentOf = (name: string) => args[args.indexOf(name) + 1];
  expect(args).toContain("--replay-user-messages");
  // The run does not set streamJsonInput: this effort turns the stream input on, without which the
  // replay flag would be left out.
  expect(argumentOf("--input-format")).toBe("stream-json");
  expect(argumentOf("--allowedTools")).toBe("mcp__a__*,Workflow,TaskOutput,TaskStop");
  expect(argumentOf("--settings")).toBe('{"enableWorkflows":true,"ultracode":true,"workflowSizeGuideline":"small"}');
});

test.each([
  [{ id: "new" }, ["--session-id", "new"]],
  [{ id: "old", resumed: true }, ["--resume", "old"]],
  [{ id: "new", from: "old" }, ["--resume", "old", "--fork-session", "--session-id", "new"]],
])("the session %j", (session, args) => {
  // The session's arguments come last, so a slice of the same length from the end holds them.
  expect(run({ session }).slice(-args.length)).toEqual(args);
});

test("an API key reaches Claude Code only when it is to run on one", () => {
  const shell = { HOME: "/home/me", LANG: "de", ANTHROPIC_API_KEY: "made-up", OPENAI_API_KEY: "made-up" };
  const environment = buildClaudeCodeEnvironment("/opt/claude/bin/claude", shell);
  expect(environment).toMatchObject({ HOME: "/home/me", LANG: "de", MCP_TOOL_TIMEOUT: "604800000" });
  expect(environment["PATH"]).toMatch(/^\/opt\/claude\/bin:/);
  // Compares values, not names, so a key passed on under another name would show up too.
  expect(Object.values(environment)).not.toContain("made-up");

  const paid = buildClaudeCodeEnvironment("/claude", { ...shell, TARN_CLAUDE_CODE_USE_API_KEY: "1" });
  // Even then only the key for Claude Code passes, not the other one in the shell.
  expect(Object.keys(paid).filter((name) => /KEY/.test(name))).toEqual(["ANTHROPIC_API_KEY"]);
});
