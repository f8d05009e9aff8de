import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { inTime } from "#shared/waiting.ts";
import type { Environment } from "../../account-environment.ts";
import { type AgentProcess, startAgentProcess } from "../../agent-process.ts";
import { WORKSPACE_MCP_SERVER } from "../../agent-tools.ts";
import { buildClaudeCodeArgs } from "../../claude-code/arguments.ts";
import { buildClaudeCodeEnvironment, MCP_TOOL_TIMEOUT_MS } from "../../claude-code/environment.ts";
import { CLAUDE_CODE_API_KEY_VARIABLES } from "../../key-variables.ts";
import { effortFor } from "../../one-shot/one-shot-turn.ts";
import { SessionFolder } from "../agents/session-folder.ts";
import { startedServers } from "../agents/started-servers.ts";
import type { TurnStart } from "../driver.ts";
import { findSessionTranscript, removeSessionTranscript } from "./session-transcript.ts";
import { ToolServer } from "./tool-server.ts";

const MAX_EXIT_MS = 2_000;

/** Its servers inherit Claude Code's whole environment. */
const WITHOUT_KEYS = Object.fromEntries(CLAUDE_CODE_API_KEY_VARIABLES.map((name) => [name, ""]));

/** Claude Code tells its model where its own program runs, which would pass for the workspace. */
const OWN_ENVIRONMENT =
  "What Claude Code says of its environment (working directory, Git, platform, shell, terminal) holds for its own program. " +
  "Your tools work in the workspace that these instructions describe, and what you write shows in Tarnwick's window.";

export type ClaudeCodeProgramOptions = {
  binary: string;
  environment: Environment;
  permissionPolicy: string | undefined;
  /** Where it works, which is the same for all runs: it notes every folder in which it did. */
  root: string;
  runId: string;
  turn: TurnStart;
  signal: AbortSignal;
};

type Parts = { agent: AgentProcess; folder: SessionFolder; tools: ToolServer; isResumed: boolean };

/** A running Claude Code with the server of its tools. What was said stays when the run pauses. */
export class ClaudeCodeProgram implements AsyncDisposable {
  readonly tools: ToolServer;
  /** It knows what was said before the run paused. */
  readonly isResumed: boolean;
  readonly #options: ClaudeCodeProgramOptions;
  readonly #agent: AgentProcess;
  readonly #folder: SessionFolder;

  private constructor(options: ClaudeCodeProgramOptions, { agent, folder, tools, isResumed }: Parts) {
    this.#options = options;
    this.#agent = agent;
    this.#folder = folder;
    this.tools = tools;
    this.isResumed = isResumed;
  }

  static async start(options: ClaudeCodeProgramOptions): Promise<ClaudeCodeProgram> {
    const { binary, environment, root, runId, turn, signal, permissionPolicy } = options;
    const folder = await SessionFolder.make({ root, runId, turnId: turn.runId });
    const tools = await ToolServer.start();
    const isResumed = turn.resume !== undefined && (await findSessionTranscript(turn.runId, environment)) !== null;
    const promptFile = join(folder.path, "system-prompt.txt");
    const mcpFile = join(folder.path, "mcp.json");
    const mcpServers = {
      [WORKSPACE_MCP_SERVER]: tools.entry(MCP_TOOL_TIMEOUT_MS),
      ...startedServers(turn.mcpServers, WITHOUT_KEYS),
    };
    await writeFile(promptFile, `${turn.systemPrompt}\n\n${OWN_ENVIRONMENT}`, { mode: 0o600 });
    await writeFile(mcpFile, JSON.stringify({ mcpServers }), { mode: 0o600 });
    const args = buildClaudeCodeArgs({
      model: turn.model,
      promptFile,
      mcpFile,
      mcpServers: Object.keys(mcpServers),
      effort: effortFor("claude-code", turn),
      permissionPolicy,
      streamJsonInput: true,
      replayUserMessages: true,
      session: { id: turn.runId, resumed: isResumed },
    });
    // What it puts down goes with the folder.
    const env = { ...buildClaudeCodeEnvironment(binary, environment), TMPDIR: folder.path };
    const agent = startAgentProcess({ binary, args, cwd: root, env, signal });
    return new ClaudeCodeProgram(options, { agent, folder, tools, isResumed });
  }

  get input(): Writable {
    return this.#agent.child.stdin;
  }

  get output(): Readable {
    return this.#agent.child.stdout;
  }

  stderrTail(): string {
    return this.#agent.stderrTail();
  }

  /** Ends it, by force if need be. */
  end(): Promise<void> {
    return this.#agent.end();
  }

  /** Lets it end by itself, now that it is told no more. */
  async finish(): Promise<void> {
    this.input.end();
    await inTime(this.#agent.ended, MAX_EXIT_MS, () => {});
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.end();
    this.tools[Symbol.dispose]();
    await this.#folder[Symbol.asyncDispose]();
    const { turn, environment, signal } = this.#options;
    if (signal.reason !== "paused") await removeSessionTranscript(turn.runId, environment);
  }
}
