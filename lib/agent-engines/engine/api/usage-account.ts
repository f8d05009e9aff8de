import { randomUUID } from "node:crypto";
import type { LanguageModelUsage } from "ai";
import type { TokenUsage, UsageAccounting } from "#shared/events/run-result.ts";
import { CHARACTERS_PER_TOKEN, estimateTokens } from "#shared/product/token-estimate.ts";
import type { Turn } from "../driver.ts";

/** A request with what it used at least, by the size of what was sent and heard. */
export type Call = { id: string; revision: number; sent: TokenUsage; heardCharacters: number };

/** Adds up what the requests of a turn used, and tells of each request and of the sum. */
export class UsageAccount {
  readonly #turn: Turn;
  readonly #total: TokenUsage = { inputTokens: 0, outputTokens: 0, cacheRead: 0, cacheCreate: 0 };
  #open: Call | null = null;
  #started = 0;
  #completed = 0;
  /** The size of the first and of the latest prompt, once a request told it. */
  firstRequestTokens: number | undefined;
  contextTokens: number | undefined;
  /** The latest prompt with its answer, or 0 when the provider did not count them. */
  conversationTokens = 0;
  /** How much of a prompt the provider has kept, which costs less. */
  #cachedTokens = 0;

  constructor(turn: Turn) {
    this.#turn = turn;
  }

  get total(): TokenUsage {
    return { ...this.#total };
  }

  get accounting(): UsageAccounting {
    const status = this.#completed === this.#started ? "complete" : "partial";
    return { status, startedCalls: this.#started, completedCalls: this.#completed };
  }

  /** A request begins with a prompt of about this size. What ends it is told under the same call. */
  begin(promptTokens: number): Call {
    const cacheRead = Math.min(promptTokens, this.#cachedTokens);
    const sent = { inputTokens: promptTokens - cacheRead, outputTokens: 0, cacheRead, cacheCreate: 0 };
    const call = { id: randomUUID(), revision: 0, sent, heardCharacters: 0 };
    this.#open = call;
    this.#started++;
    // Nobody may be left to tell how it ended.
    this.#record(call, "started");
    return call;
  }

  /** The provider refused the request or never got it, so that it cost nothing. */
  refused(call: Call): void {
    this.#started--;
    this.#record(call, "failed");
  }

  /** The answer ended without telling what it used. */
  cut(call: Call): void {
    this.#record(call, "incomplete");
  }

  /** Nothing can be told once the run has ended, so its stop tells of the request at work before that. */
  cutOpen(): void {
    if (this.#open) this.cut(this.#open);
  }

  complete(call: Call, usage: LanguageModelUsage): void {
    const tokens = tokensOf(usage);
    this.contextTokens = tokens.inputTokens + tokens.cacheRead + tokens.cacheCreate;
    this.conversationTokens = this.contextTokens + tokens.outputTokens;
    // Some providers do not count.
    if (this.conversationTokens === 0) return this.cut(call);
    for (const name of ["inputTokens", "outputTokens", "cacheRead", "cacheCreate"] as const)
      this.#total[name] += tokens[name];
    this.#completed++;
    this.#cachedTokens = tokens.cacheRead + tokens.cacheCreate;
    this.firstRequestTokens ??= this.contextTokens;
    this.#record(call, "complete", tokens);
    const { total, accounting, contextTokens } = this;
    this.#turn.emit({ kind: "usage", data: { ...total, usageAccounting: accounting, contextTokens } });
  }

  #record(call: Call, status: "started" | "complete" | "incomplete" | "failed", tokens?: TokenUsage): void {
    const { engineId, model } = this.#turn;
    const revision = ++call.revision;
    if (status !== "started") this.#open = null;
    const estimate = { ...call.sent, outputTokens: Math.ceil(call.heardCharacters / CHARACTERS_PER_TOKEN) };
    const payload = { callId: call.id, revision, status, engineId, model, ...(tokens ? { tokens } : { estimate }) };
    this.#turn.record({ kind: "modelCall", writeId: `${call.id}:${revision}`, payload });
  }
}

/** What an answer used by itself. Where its provider does not count, it is about what was sent and heard. */
export function usedBy(usage: LanguageModelUsage, sent: string, heard: string): TokenUsage {
  const tokens = tokensOf(usage);
  if (Object.values(tokens).some((count) => count > 0)) return tokens;
  return { ...tokens, inputTokens: estimateTokens(sent), outputTokens: estimateTokens(heard) };
}

function tokensOf({ inputTokens = 0, outputTokens = 0, inputTokenDetails }: LanguageModelUsage): TokenUsage {
  const { cacheReadTokens: cacheRead = 0, cacheWriteTokens: cacheCreate = 0 } = inputTokenDetails;
  return { inputTokens: Math.max(0, inputTokens - cacheRead - cacheCreate), outputTokens, cacheRead, cacheCreate };
}
