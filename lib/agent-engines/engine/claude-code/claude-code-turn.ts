import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { collectLines } from "#lib/desktop-agent/request-lines.ts";
import { inTime } from "#shared/waiting.ts";
import type { Environment } from "../../account-environment.ts";
import { type AgentProcess, startAgentProcess } from "../../agent-process.ts";
import { type TaskRoleModels, WORKSPACE_MCP_SERVER } from "../../agent-tools.ts";
import { buildClaudeCodeArgs, type ClaudeCodeSession } from "../../claude-code/arguments.ts";
import { buildClaudeCodeEnvironment, MCP_TOOL_TIMEOUT_MS } from "../../claude-code/environment.ts";
import {
  deliveredToClaude,
  isSignInRefused,
  SIGN_IN_REFUSED,
  translateClaudeCodeMessage,
} from "../../claude-code/translate.ts";
import { createClaudeCodeTranslateState } from "../../claude-code/translate-state.ts";
import { type ClaudeContent, type ClaudeDelivery, claudeUserMessage } from "../../claude-code/user-message.ts";
import { ClaudeWorkflows } from "../../claude-code/workflows.ts";
import { CLAUDE_CODE_API_KEY_VARIABLES } from "../../key-variables.ts";
import { parseFields } from "../../loose-json.ts";
import { effortFor } from "../../one-shot/one-shot-turn.ts";
import { AgentTurn } from "../agents/agent-turn.ts";
import { answerText, openingText } from "../agents/opening.ts";
import type { AgentToolCall } from "../agents/tool-calls.ts";
import type { Turn, TurnEnd } from "../driver.ts";
import type { ToolOutcome } from "../tool.ts";
import { findSessionTranscript } from "./session-transcript.ts";
import { ToolServer } from "./tool-server.ts";

const MAX_EXIT_MS = 2_000;

export type ClaudeCodeTurnOptions = {
  turn: Turn;
  signal: AbortSignal;
  binary: string;
  environment: Environment;
  permissionPolicy: string | undefined;
  /** Holds what the process is started with. */
  folder: string;
  /** The same for all runs: Claude Code notes every folder in which it works. */
  workingFolder: string;
  taskModels: TaskRoleModels;
};

/** Has Claude Code lead a turn. */
export async function leadClaudeCodeTurn(options: ClaudeCodeTurnOptions): Promise<TurnEnd> {
  const { turn, environment } = options;
  using tools = await ToolServer.start({
    tools: turn.tools,
    call: (call, signal) => leading.call(call, signal),
  });
  const isResumed = turn.resume !== undefined && (await findSessionTranscript(turn.runId, environment)) !== null;
  const args = await argumentsOf(options, tools, { id: turn.runId, resumed: isResumed });
  await using leading = new ClaudeCodeTurn(options, args);
  return await leading.lead(isResumed);
}

async function argumentsOf(
  { turn, folder, permissionPolicy }: ClaudeCodeTurnOptions,
  tools: ToolServer,
  session: ClaudeCodeSession,
): Promise<string[]> {
  const promptFile = join(folder, "system-prompt.txt");
  const mcpFile = join(folder, "mcp.json");
  const mcpServers = {
    [WORKSPACE_MCP_SERVER]: tools.entry(MCP_TOOL_TIMEOUT_MS),
    ...Object.fromEntries(
      Object.entries(turn.mcpServers).map(
        ([
          name,
          {
            command: [command, ...args],
            environment,
          },
        ]) => {
          return [name, { type: "stdio", command, args, env: { ...WITHOUT_KEYS, ...environment } }];
        },
      ),
    ),
  };
  await writeFile(promptFile, turn.systemPrompt, { mode: 0o600 });
  await writeFile(mcpFile, JSON.stringify({ mcpServers }), { mode: 0o600 });
  return buildClaudeCodeArgs({
    model: turn.model,
    promptFile,
    mcpFile,
    mcpServers: Object.keys(mcpServers),
    effort: effortFor("claude-code", turn),
    permissionPolicy,
    streamJsonInput: true,
    replayUserMessages: true,
    session,
  });
}

/** Its servers inherit Claude Code's whole environment. */
const WITHOUT_KEYS = Object.fromEntries(CLAUDE_CODE_API_KEY_VARIABLES.map((name) => [name, ""]));

class ClaudeCodeTurn implements AsyncDisposable {
  readonly #options: ClaudeCodeTurnOptions;
  readonly #shared: AgentTurn;
  readonly #agent: AgentProcess;

  constructor(options: ClaudeCodeTurnOptions, args: string[]) {
    const { turn, signal, binary, environment, folder, workingFolder: cwd } = options;
    this.#options = options;
    this.#shared = new AgentTurn({
      turn,
      signal,
      agent: "Claude Code",
      send: (prompt, uuid, isUrgent) => this.#say(prompt, { uuid, ...(isUrgent && { priority: "now" }) }),
    });
    // What it puts down goes with the folder.
    const env = { ...buildClaudeCodeEnvironment(binary, environment), TMPDIR: folder };
    this.#agent = startAgentProcess({ binary, args, cwd, env, signal: this.#shared.signal });
  }

  call(call: AgentToolCall, signal: AbortSignal): Promise<ToolOutcome> {
    return this.#shared.call(call, signal);
  }

  async lead(isResumed: boolean): Promise<TurnEnd> {
    const { turn, taskModels } = this.#options;
    const { child } = this.#agent;
    // Parts of an earlier process have names of their own.
    const state = createClaudeCodeTranslateState(taskModels, turn.resume ? Date.now() : 0);
    const workflows = new ClaudeWorkflows();
    const text = isResumed && turn.resume ? answerText(turn.resume) : openingText(turn);
    await this.#say({ text, images: isResumed ? [] : turn.prompt.images });
    for await (const line of linesOf(child.stdout)) {
      this.#shared.heard();
      const message = parseFields(line);
      if (!message) continue;
      if (isSignInRefused(message)) throw new Error(SIGN_IN_REFUSED);
      workflows.take(message);
      const delivered = deliveredToClaude(message);
      if (delivered) this.#shared.delivered(delivered);
      for (const event of translateClaudeCodeMessage(message, state, turn.model)) {
        if (event.kind !== "done") this.#shared.emit(event);
        else if (workflows.arePending && event.data.result.outcome !== "error") this.#shared.rest();
        else if (!(await this.#shared.goesOn(event.data.result))) {
          child.stdin.end();
          await inTime(this.#agent.ended, MAX_EXIT_MS, () => {});
          return this.#shared.end(event.data.result);
        }
      }
    }
    await this.#agent.ended;
    throw this.#shared.endedEarly(this.#agent.stderrTail());
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.#shared[Symbol.dispose]();
    await this.#agent.end();
  }

  #say(prompt: Turn["prompt"], delivery?: ClaudeDelivery): Promise<void> {
    return new Promise((resolve, reject) => {
      const line = claudeUserMessage(contentOf(prompt), delivery);
      this.#agent.child.stdin.write(line, (error) => (error ? reject(error) : resolve()));
    });
  }
}

function contentOf({ text, images }: Turn["prompt"]): ClaudeContent {
  if (images.length === 0) return text;
  const pictures = images.map(({ mediaType, base64 }) => {
    return { type: "image" as const, source: { type: "base64" as const, media_type: mediaType, data: base64 } };
  });
  return [{ type: "text", text }, ...pictures];
}

/** The lines of a program's output until it ends. */
async function* linesOf(output: Readable): AsyncGenerator<string, void> {
  const lines: string[] = [];
  const collect = collectLines((line) => lines.push(line));
  try {
    for await (const bytes of output) {
      collect(bytes);
      yield* lines.splice(0);
    }
  } catch (error) {
    // It was cut off after the program's end, since something that was left behind held it open.
    if (!output.destroyed) throw error;
  }
}
