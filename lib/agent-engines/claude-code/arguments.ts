/** The effort with which Claude Code also runs its own workflows. */
const ULTRACODE = "ultracode";
const WORKFLOW_TOOLS = ["Workflow", "TaskOutput", "TaskStop"];

export type ClaudeCodeSession = {
  id: string;
  /** The session exists, and goes on. */
  resumed?: boolean;
  /** Another session, of which this one is a copy. */
  from?: string;
};

export type ClaudeCodeRun = {
  model: string;
  /** Holds what is added to the system prompt. */
  promptFile: string;
  /** Holds the tool servers in Claude Code's own form. */
  mcpFile: string;
  mcpServers?: readonly string[];
  effort?: string | undefined;
  /** With "allowlist" only our tools run; otherwise Claude Code asks for nothing, which it refuses to root. */
  permissionPolicy?: string | undefined;
  streamJsonInput?: boolean;
  replayUserMessages?: boolean;
  session?: ClaudeCodeSession | undefined;
  /** Gives the model Claude Code's own search of the web. */
  webSearch?: boolean;
};

/** Starts Claude Code for a run, without any of the person's own settings, tools and instructions. */
export function buildClaudeCodeArgs(run: ClaudeCodeRun): string[] {
  const { model, effort, session } = run;
  const isUltracode = effort === ULTRACODE;
  const ownTools = [...(isUltracode ? WORKFLOW_TOOLS : []), ...(run.webSearch ? ["WebSearch"] : [])];
  return [
    "-p",
    ...["--model", model],
    ...(effort ? ["--effort", effort] : []),
    ...(run.streamJsonInput || isUltracode
      ? ["--input-format", "stream-json", ...(run.replayUserMessages ? ["--replay-user-messages"] : [])]
      : []),
    ...["--output-format", "stream-json", "--verbose", "--include-partial-messages"],
    ...["--append-system-prompt-file", run.promptFile],
    ...["--tools", ownTools.join(",")],
    ...(isUltracode ? ["--forward-subagent-text", "--settings", ULTRACODE_SETTINGS] : []),
    ...["--setting-sources", "", "--disable-slash-commands", "--strict-mcp-config", "--mcp-config", run.mcpFile],
    ...permissionArgs(run, ownTools),
    ...(session ? sessionArgs(session) : ["--no-session-persistence"]),
  ];
}

const ULTRACODE_SETTINGS = JSON.stringify({
  enableWorkflows: true,
  ultracode: true,
  workflowSizeGuideline: "small",
});

function permissionArgs({ permissionPolicy, mcpServers = [] }: ClaudeCodeRun, ownTools: string[]): string[] {
  if (permissionPolicy !== "allowlist") return ["--permission-mode", "bypassPermissions"];
  const allowed = [...mcpServers.map((name) => `mcp__${name}__*`), ...ownTools];
  return ["--permission-mode", "dontAsk", ...(allowed.length > 0 ? ["--allowedTools", allowed.join(",")] : [])];
}

function sessionArgs({ id, resumed, from }: ClaudeCodeSession): string[] {
  if (resumed) return ["--resume", id];
  if (from) return ["--resume", from, "--fork-session", "--session-id", id];
  return ["--session-id", id];
}
