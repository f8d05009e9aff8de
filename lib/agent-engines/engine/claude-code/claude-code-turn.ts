/*
 * Leads one turn of a Claude Code process that the caller has started. The constructor offers the
 * turn's tools to the program, and `lead` then writes the opening message to its input and reads
 * its output line by line until the turn ends. Each parsed line passes through the workflow
 * tracker and the translator, whose events go to the shared `AgentTurn`. A "done" event does not
 * have to be the end: the shared turn may send more through `#say`, and the same loop reads on
 * with the same translation state.
 */
import type { Readable } from "node:stream";
import { collectLines } from "#lib/desktop-agent/request-lines.ts";
import { ToolProtocol } from "#lib/mcp/servers/tool-protocol.ts";
import type { TaskRoleModels } from "../../agent-tools.ts";
import { WORKSPACE_MCP_SERVER } from "../../claude-code/environment.ts";
import {
  deliveredToClaude,
  isSignInRefused,
  SIGN_IN_REFUSED,
  translateClaudeCodeMessage,
} from "../../claude-code/translate.ts";
import { retract } from "../../claude-code/translate-messages.ts";
import { type ClaudeCodeTranslateState, createClaudeCodeTranslateState } from "../../claude-code/translate-state.ts";
import { type ClaudeContent, type ClaudeDelivery, claudeUserMessage } from "../../claude-code/user-message.ts";
import { ClaudeWorkflows } from "../../claude-code/workflows.ts";
import { parseFields } from "../../loose-json.ts";
import { AgentTurn } from "../agents/agent-turn.ts";
import { answerText, openingOf } from "../agents/opening.ts";
import type { Turn, TurnEnd } from "../driver.ts";
import { protocolsOf } from "../mcp-servers.ts";
import type { ClaudeCodeProgram } from "./claude-code-program.ts";
import { workspaceServer } from "./workspace-server.ts";

/**
 * Thrown once `isRefusal` has recorded this program, which is why sending the prompt again goes
 * without the mark.
 */
const UNMARKED =
  "This version of Claude Code could not send the thread's history as Tarnwick marks it. Send the prompt again: it now goes without the mark.";

export type ClaudeCodeTurnOptions = {
  program: ClaudeCodeProgram;
  turn: Turn;
  signal: AbortSignal;
  taskModels: TaskRoleModels;
};

/** A turn that Claude Code leads. */
export class ClaudeCodeTurn implements Disposable {
  readonly #options: ClaudeCodeTurnOptions;
  readonly #shared: AgentTurn;

  constructor(options: ClaudeCodeTurnOptions) {
    const { program, turn, signal } = options;
    this.#options = options;
    this.#shared = new AgentTurn({
      turn,
      signal,
      agent: "Claude Code",
      // Without urgency the spread adds nothing, so the message carries no priority field at all.
      send: (prompt, uuid, isUrgent) => this.#say(prompt, { uuid, ...(isUrgent && { priority: "now" }) }),
      end: () => program.end(),
    });
    // The callback reads `#shared` when a tool is called, so calls go through the same shared turn
    // as the prompts and events.
    const workspace = workspaceServer(turn.tools, (call, stopped) => this.#shared.call(call, stopped));
    // The workspace entry comes last in the spread, so it replaces a server of the turn that has
    // the same name.
    program.tools.offer({ ...protocolsOf(turn), [WORKSPACE_MCP_SERVER]: new ToolProtocol(workspace) });
  }

  async lead(): Promise<TurnEnd> {
    const { program, turn, taskModels } = this.#options;
    // Parts of an earlier process have names of their own.
    const state = createClaudeCodeTranslateState(taskModels, turn.resume ? Date.now() : 0);
    const workflows = new ClaudeWorkflows();
    // Both must hold: a process that took up its session, and a turn that answers a pause.
    // Otherwise the history has to be told again.
    const knows = program.isResumed && turn.resume;
    // A program that knows the thread gets just the answer, with no earlier texts and no images,
    // since repeating them would put them into the thread twice.
    const { earlier, now: text } = knows ? { earlier: [], now: answerText(knows) } : openingOf(turn);
    await this.#say({ earlier, text, images: knows ? [] : turn.prompt.images });
    for await (const line of linesOf(program.output)) {
      this.#shared.heard();
      const message = parseFields(line);
      if (!message) continue;
      // Thrown from inside the loop, so no event of this message is emitted.
      if (isSignInRefused(message)) throw new Error(SIGN_IN_REFUSED);
      workflows.take(message);
      const delivered = deliveredToClaude(message);
      if (delivered) this.#shared.delivered(delivered);
      for (const event of translateClaudeCodeMessage(message, state, turn.model)) {
        // The order of the cases counts. An unreachable model is asked about first, and its error
        // is taken back if the turn goes on later. Pending workflows then keep the turn open
        // unless the result is an error. Only after that does `goesOn` decide, and when it
        // declines, the turn ends.
        if (event.kind !== "done") this.#shared.emit(event);
        else if (state.isUnreachable && (await this.#shared.goesOnLater())) this.#takeBackIssue(state);
        else if (workflows.arePending && event.data.result.outcome !== "error") this.#shared.rest();
        else if (!(await this.#shared.goesOn(event.data.result))) {
          await program.finish();
          // The check also writes down that this program refuses the mark, so it has to run before
          // the turn is given up.
          if (program.cache.isRefusal(event.data.result.error?.message)) throw new Error(UNMARKED);
          return this.#shared.end(event.data.result);
        }
      }
    }
    // Reached when the output closes before a "done" event has ended the turn. The end is awaited
    // first, and the tail of stderr then goes into the error.
    await program.end();
    throw this.#shared.endedEarly(program.stderrTail());
  }

  [Symbol.dispose](): void {
    this.#shared[Symbol.dispose]();
  }

  /** Claude Code words its errors as if the model had spoken. */
  #takeBackIssue(state: ClaudeCodeTranslateState): void {
    // Without a last issue the list holds just undefined, and the replacing sentence is passed on
    // all the same.
    const words = retract([state.lastIssue?.line], "The model could not be reached.", state);
    for (const event of words) this.#shared.emit(event);
  }

  /**
   * Settles when the stream has dealt with the line, and rejects when the write fails, so whoever
   * sent the prompt hears of it.
   */
  #say(prompt: Said, delivery?: ClaudeDelivery): Promise<void> {
    return new Promise((resolve, reject) => {
      const line = claudeUserMessage(contentOf(prompt, this.#options.program.cache.mark), delivery);
      this.#options.program.input.write(line, (error) => (error ? reject(error) : resolve()));
    });
  }
}

/** A prompt, after the texts with which the next run begins as well. */
type Said = Turn["prompt"] & { earlier?: string[] };

function contentOf({ earlier = [], text, images }: Said, mark: object | null): ClaudeContent {
  // A prompt alone goes as a plain string. The mark is left out then too, as there is no earlier
  // text for it to stand on.
  if (earlier.length + images.length === 0) return text;
  const known = earlier.map((text, index) => {
    // Only the last earlier text takes the mark. With earlier texts A and B, a prompt C and one
    // picture, the content is A, B with the mark, C, picture. For the others, or with a null mark,
    // the spread adds nothing.
    return { type: "text" as const, text, ...(index === earlier.length - 1 && mark) };
  });
  const pictures = images.map(({ mediaType, base64 }) => {
    return { type: "image" as const, source: { type: "base64" as const, media_type: mediaType, data: base64 } };
  });
  return [...known, { type: "text", text }, ...pictures];
}

/** The lines of a program's output until it ends. */
async function* linesOf(output: Readable): AsyncGenerator<string, void> {
  // Holds lines between the collector and the generator. `splice(0)` empties it after each chunk,
  // so no line is given twice, and a chunk that completes no line yields nothing.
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
