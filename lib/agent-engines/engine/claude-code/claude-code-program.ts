import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { inTime } from "#shared/waiting.ts";
import { type AgentProcess, startAgentProcess } from "../../agent-process.ts";
import { buildClaudeCodeArgs } from "../../claude-code/arguments.ts";
import {
  buildClaudeCodeEnvironment,
  MCP_TOOL_TIMEOUT_MS,
  USE_API_KEY,
  WORKSPACE_MCP_SERVER,
} from "../../claude-code/environment.ts";
import { effortFor } from "../../one-shot/one-shot-turn.ts";
import type { ProgramStart } from "../agents/program-start.ts";
import { SessionFolder, TEMPORARY_SESSIONS } from "../agents/session-folder.ts";
import { ToolServer } from "../agents/tool-server.ts";
import { PromptCache } from "./prompt-cache.ts";
import { findSessionTranscript, removeSessionTranscript } from "./session-transcript.ts";

const MAX_EXIT_MS = 2_000;

/** Claude Code tells its model where its own program runs, which would pass for the workspace. */
const OWN_ENVIRONMENT =
  "What Claude Code says of its environment (working directory, Git, platform, shell, terminal) holds for its own program. " +
  "Your tools work in the workspace that these instructions describe, and what you write shows in Tarnwick's window.";

type Parts = { agent: AgentProcess; cache: PromptCache; folder: SessionFolder; tools: ToolServer; isResumed: boolean };

/** A running Claude Code with the server of its tools. What was said stays when the run pauses. */
export class ClaudeCodeProgram implements AsyncDisposable {
  readonly tools: ToolServer;
  readonly cache: PromptCache;
  /** It knows what was said before the run paused. */
  readonly isResumed: boolean;
  readonly #start: ProgramStart;
  readonly #agent: AgentProcess;
  readonly #folder: SessionFolder;

  private constructor(start: ProgramStart, { agent, cache, folder, tools, isResumed }: Parts) {
    this.#start = start;
    this.#agent = agent;
    this.#folder = folder;
    this.tools = tools;
    this.cache = cache;
    this.isResumed = isResumed;
  }

  static async start(start: ProgramStart): Promise<ClaudeCodeProgram> {
    const { binary, environment, payload, turn, signal } = start;
    // It works in the same folder for all runs, since it notes every one in which it did.
    const root = environment["TARN_CLAUDE_SESSIONS_DIR"] ?? TEMPORARY_SESSIONS;
    // Ends what there is already when a later part fails.
    await using started = new AsyncDisposableStack();
    const folder = started.use(SessionFolder.make({ root, runId: payload.input.queryId, turnId: turn.runId }));
    const tools = started.use(await ToolServer.start());
    const isResumed = turn.resume !== undefined && (await findSessionTranscript(turn.runId, environment)) !== null;
    const promptFile = join(folder.path, "system-prompt.txt");
    const mcpFile = join(folder.path, "mcp.json");
    const servers = [WORKSPACE_MCP_SERVER, ...Object.keys(turn.mcpServers)];
    const mcpServers = Object.fromEntries(
      // Without the time limit it gives up a call that is silent for five minutes.
      servers.map((name) => [name, { type: "http", ...tools.address(name), timeout: MCP_TOOL_TIMEOUT_MS }]),
    );
    writeFileSync(promptFile, `${turn.systemPrompt}\n\n${OWN_ENVIRONMENT}`, { mode: 0o600 });
    writeFileSync(mcpFile, JSON.stringify({ mcpServers }), { mode: 0o600 });
    const args = buildClaudeCodeArgs({
      model: turn.model,
      promptFile,
      mcpFile,
      mcpServers: servers,
      effort: effortFor("claude-code", turn),
      permissionPolicy: payload.claudePermissionPolicy,
      streamJsonInput: true,
      replayUserMessages: true,
      session: { id: turn.runId, resumed: isResumed },
    });
    const own = buildClaudeCodeEnvironment(binary, environment);
    const cache = new PromptCache({ binary, isOnKey: environment[USE_API_KEY] === "1", folder: root });
    // What it puts down goes with the folder.
    const env = { ...own, ...cache.environment, TMPDIR: folder.path };
    const agent = startAgentProcess({ binary, args, cwd: root, env, signal });
    started.move();
    return new ClaudeCodeProgram(start, { agent, cache, folder, tools, isResumed });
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
    const { turn, environment, payload, signal } = this.#start;
    // Only the run's own turn goes on after a pause.
    const isKept = signal.reason === "paused" && turn.runId === payload.input.queryId;
    if (!isKept) await removeSessionTranscript(turn.runId, environment);
    // Last, since it tells the controller what may be left when this process is killed.
    await this.#folder[Symbol.asyncDispose]();
  }
}
