import { randomUUID } from "node:crypto";
import type { LanguageModelUsage } from "ai";
import type { TokenUsage, UsageAccounting } from "#shared/events/run-result.ts";
import type { Turn } from "../driver.ts";

type Call = { id: string; revision: number };

/** Adds up what the requests of a turn used, and tells of each request and of the sum. */
export class UsageAccount {
  readonly #turn: Turn;
  readonly #total: TokenUsage = { inputTokens: 0, outputTokens: 0, cacheRead: 0, cacheCreate: 0 };
  #started = 0;
  #completed = 0;
  /** The size of the first and of the latest prompt, once a request told it. */
  firstRequestTokens: number | undefined;
  contextTokens: number | undefined;
  /** The latest prompt with its answer. */
  conversationTokens = 0;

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

  /** A request begins. What ends it is told under the same call. */
  begin(): Call {
    const call = { id: randomUUID(), revision: 0 };
    this.#started++;
    this.#record(call, "started");
    return call;
  }

  /** The request ended without telling what it used. */
  end(call: Call, status: "incomplete" | "failed"): void {
    this.#record(call, status);
  }

  complete(call: Call, usage: LanguageModelUsage): void {
    const tokens = tokensOf(usage);
    for (const name of ["inputTokens", "outputTokens", "cacheRead", "cacheCreate"] as const)
      this.#total[name] += tokens[name];
    this.#completed++;
    this.contextTokens = tokens.inputTokens + tokens.cacheRead + tokens.cacheCreate;
    this.firstRequestTokens ??= this.contextTokens;
    this.conversationTokens = this.contextTokens + tokens.outputTokens;
    this.#record(call, "complete", tokens);
    const { total, accounting, contextTokens } = this;
    this.#turn.emit({ kind: "usage", data: { ...total, usageAccounting: accounting, contextTokens } });
  }

  #record(call: Call, status: "started" | "complete" | "incomplete" | "failed", tokens?: TokenUsage): void {
    const { engineId, model } = this.#turn;
    const revision = ++call.revision;
    const payload = { callId: call.id, revision, status, engineId, model, ...(tokens && { tokens }) };
    this.#turn.record({ kind: "modelCall", writeId: `${call.id}:${revision}`, payload });
  }
}

export function tokensOf({ inputTokens = 0, outputTokens = 0, inputTokenDetails }: LanguageModelUsage): TokenUsage {
  const { cacheReadTokens: cacheRead = 0, cacheWriteTokens: cacheCreate = 0 } = inputTokenDetails;
  return { inputTokens: Math.max(0, inputTokens - cacheRead - cacheCreate), outputTokens, cacheRead, cacheCreate };
}
