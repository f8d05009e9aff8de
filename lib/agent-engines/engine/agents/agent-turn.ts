import { randomUUID } from "node:crypto";
import { excerptOf } from "#lib/desktop-agent/stderr-excerpt.ts";
import type { MessagePart } from "#shared/events/messages.ts";
import type { RunResult, TokenUsage } from "#shared/events/run-result.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { estimateTokens } from "#shared/product/token-estimate.ts";
import { TimeLimit } from "#shared/time-limit.ts";
import { sleep } from "#shared/waiting.ts";
import type { Turn, TurnEnd } from "../driver.ts";
import type { ClaimedPrompt } from "../steering.ts";
import type { ToolOutcome } from "../tool.ts";
import { MODEL_UNREACHABLE } from "../unreachable.ts";
import { type AgentToolCall, AgentToolCalls } from "./tool-calls.ts";

/** Agents give a sign of life more often than this, also while they try a lost connection again. */
const MAX_SILENCE_MS = 15 * 60_000;

/** An agent gives up a lost connection within a minute or so. It is told to go on, for an hour at least. */
const FIRST_PAUSE_MS = 5_000;
const LONGEST_PAUSE_MS = 60_000;
const MAX_UNREACHED = 64;
const GO_ON = "The connection to you was lost, and is back. Go on where you stopped.";

type AgentTurnOptions = {
  turn: Turn;
  signal: AbortSignal;
  /** What the person calls the agent. */
  agent: string;
  /**
   * Hands the agent's program a further prompt. An urgent one does not wait until the model has finished speaking.
   * Settles when the program has it, and fails when it takes none.
   */
  send(prompt: ClaimedPrompt, id: string, isUrgent: boolean): Promise<void>;
  /** Ends the agent's program. */
  end(): Promise<void>;
};

/** What all agents that are programs of their own have in common when they lead a turn. */
export class AgentTurn implements Disposable {
  readonly #signal: AbortSignal;
  readonly #options: AgentTurnOptions;
  readonly #calls: AgentToolCalls;
  readonly #silence: TimeLimit;
  readonly #silent = new AbortController();
  readonly #stopListening: () => void;
  /** Also those that its program makes without us. */
  readonly #openCalls = new Set<string>();
  /** Prompts that the agent has, and its model not yet. */
  readonly #sent = new Map<string, ClaimedPrompt>();
  #sending: Promise<void> = Promise.resolve();
  readonly #callId = randomUUID();
  #revision = 0;
  #tokens: TokenUsage | undefined;
  #failedToolCalls = 0;
  /** How often the agent could not reach its model since that last answered. */
  #unreached = 0;
  /** The agent said something or used a tool, perhaps before the run paused. */
  #hasAnswered: boolean;
  /** The agent has finished, and waits for what may still come. */
  #isIdle = false;
  /** It has finished, and will go on by itself. */
  #isResting = false;

  constructor(options: AgentTurnOptions) {
    const { turn, signal } = options;
    this.#options = options;
    this.#hasAnswered = turn.resume !== undefined;
    this.#signal = AbortSignal.any([signal, this.#silent.signal]);
    this.#calls = new AgentToolCalls({
      emit: turn.emit,
      results: turn.results,
      signal: this.#signal,
      onAllDone: () => this.#sendWaiting("between steps"),
    });
    this.#silence = new TimeLimit(MAX_SILENCE_MS, () => this.#endSilence());
    this.#stopListening = turn.steering.onWaiting((isUrgent) => {
      if (isUrgent) this.#sendWaiting("now");
      else if (this.#isResting) this.#sendWaiting("between steps");
    });
    // What it reads first counts if it is stopped before it says what that was.
    const { history, prompt, systemPrompt } = turn;
    const inputTokens = estimateTokens([systemPrompt, ...history.map(({ text }) => text), prompt.text].join(""));
    this.#record("started", { estimate: { inputTokens } });
  }

  /** The agent gave a sign of life. */
  heard(): void {
    this.#silence.restart();
    this.#options.turn.heard?.();
  }

  /** Tells of what the agent did. */
  emit(event: TarnEvent): void {
    const { turn } = this.#options;
    if (event.kind === "usage") this.#noteUsage(event.data);
    if (event.kind === "message.part" || event.kind === "tool.call") this.#isResting = false;
    if (event.kind === "tool.call" || (event.kind === "message.part" && isWords(event.data))) this.#hasAnswered = true;
    if (event.kind === "tool.call") this.#openCalls.add(event.data.id);
    if (event.kind !== "tool.result") return turn.emit(event);
    const { data } = event;
    this.#openCalls.delete(data.id);
    if (!data.ok) this.#failedToolCalls++;
    const result = this.#calls.takeResult(data.id);
    turn.emit(data.ok && result !== undefined ? { kind: "tool.result", data: { ...data, result } } : event);
  }

  /** Runs one of our tools. Prompts that wait reach the model together with its result. */
  call(call: AgentToolCall, signal?: AbortSignal): Promise<ToolOutcome> {
    return this.#calls.run(call, signal);
  }

  /** The model got the prompt that was sent under this id. */
  delivered(id: string): void {
    const prompt = this.#sent.get(id);
    this.#sent.delete(id);
    if (prompt) this.#options.turn.steering.delivered(prompt);
  }

  /** The agent has nothing to say until work of its own is done. A prompt need not wait for that. */
  rest(): void {
    this.#isResting = true;
    this.#sendWaiting("between steps");
  }

  /** Has an agent go on that could not reach its model. False when it never will, or is stopped meanwhile. */
  async goesOnLater(): Promise<boolean> {
    const { agent, send, turn } = this.#options;
    if (this.#unreached >= MAX_UNREACHED) return false;
    const pause = Math.min(FIRST_PAUSE_MS * 2 ** this.#unreached, LONGEST_PAUSE_MS);
    const attempt = ++this.#unreached;
    const message = `${agent}: ${MODEL_UNREACHABLE}`;
    turn.emit({ kind: "rate-limit", data: { retryAt: Date.now() + pause, attempt, message } });
    await sleep(pause, this.#signal);
    if (this.#signal.aborted) return false;
    this.heard();
    await send({ runId: turn.runId, text: GO_ON, images: [] }, randomUUID(), false);
    return true;
  }

  /** Whether the agent goes on after its last word, since the person said more. */
  async goesOn({ outcome }: RunResult): Promise<boolean> {
    // What was not delivered then runs as a turn of its own.
    if (outcome === "error") return false;
    await this.#sending;
    if (this.#sent.size === 0) {
      this.#isIdle = true;
      await this.#sendWaiting("last");
      this.#isIdle = false;
    }
    return this.#sent.size > 0;
  }

  end(result: RunResult): TurnEnd {
    // An agent that failed before it asked its model counted nothing, and that is no unknown cost of a whole call.
    // One that does not tell what it cost says 0.
    this.#record(this.#tokens ? "complete" : "incomplete", result.cost > 0 ? { cost: result.cost } : {});
    const told = { ...result, failedToolCalls: this.#failedToolCalls };
    if (result.outcome !== "done" || this.#hasAnswered) return { kind: "done", data: { result: told } };
    const error = { code: "NO_ANSWER", message: `${this.#options.agent} gave no answer. Try again.` };
    return { kind: "done", data: { result: { ...told, outcome: "error", error } } };
  }

  /** What to throw when the agent's program ended before its turn did. */
  endedEarly(stderr: string): unknown {
    if (this.#signal.aborted) return this.#signal.reason;
    const words = excerptOf(stderr);
    return new Error(`${this.#options.agent} ended unexpectedly${words ? `: ${words}` : "."}`);
  }

  [Symbol.dispose](): void {
    this.#silence.stop();
    this.#stopListening();
  }

  #sendWaiting(when: "between steps" | "now" | "last"): Promise<void> {
    this.#sending = this.#sending.then(() => this.#claimAndSend(when));
    return this.#sending;
  }

  async #claimAndSend(when: "between steps" | "now" | "last"): Promise<void> {
    const { turn, send } = this.#options;
    const isUrgent = when === "now";
    const prompts = await ((when === "last" && turn.steering.claimLast?.()) || turn.steering.claim());
    for (const prompt of prompts) {
      if (this.#signal.aborted) return;
      const id = randomUUID();
      this.#sent.set(id, prompt);
      try {
        await send(prompt, id, isUrgent);
      } catch (error) {
        this.#sent.delete(id);
        turn.log("The agent did not take a further prompt, which runs as a turn of its own.", error);
      }
    }
    if (isUrgent && prompts.length > 0) this.#calls.cut("The person sent a message, so this was stopped.");
  }

  #endSilence(): void {
    const { agent, end } = this.#options;
    if (this.#isIdle || this.#openCalls.size > 0) this.#silence.restart();
    else {
      this.#silent.abort(new Error(`${agent} has said nothing for 15 minutes, so the run was stopped.`));
      void end();
    }
  }

  #noteUsage({ inputTokens, outputTokens, cacheRead, cacheCreate }: TokenUsage): void {
    // An agent that is stopped in its first answer has counted nothing yet.
    if (inputTokens + outputTokens + cacheRead + cacheCreate === 0) return;
    const before = this.#tokens;
    this.#tokens = { inputTokens, outputTokens, cacheRead, cacheCreate };
    if (JSON.stringify(before) === JSON.stringify(this.#tokens)) return;
    this.#unreached = 0;
    this.#record("partial");
  }

  /** The ledger knows all that the agent's program uses as one call, which grows. */
  #record(status: "started" | "partial" | "complete" | "incomplete", more: object = {}): void {
    const { engineId, model, record } = this.#options.turn;
    const revision = ++this.#revision;
    const tokens = this.#tokens && { tokens: this.#tokens };
    const payload = { callId: this.#callId, revision, status, engineId, model, ...tokens, ...more };
    record({ kind: "modelCall", writeId: `${this.#callId}:${revision}`, payload });
  }
}

const isWords = ({ type, text, final }: MessagePart) => type === "text" && final === true && text.trim() !== "";
