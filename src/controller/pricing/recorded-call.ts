import { parseApiEngineId, providerOfEngine, runEngineFamily } from "#shared/engines/engine-id.ts";
import { ownServerModelId } from "#shared/engines/own-server-model.ts";
import type { TokenUsage } from "#shared/events/run-result.ts";
import type { CostBasis, CostPart } from "#shared/product/run-costs.ts";
import { COST_PARTS } from "#shared/product/run-costs.ts";

/** A paid or unpaid model call, as the ledger tells of it. */
export type RecordedCall = {
  part: CostPart;
  payer: CostBasis;
  /** Whose model it was, in the ledger's own words. */
  provider: string;
  engineId: string;
  model: string;
  /** Null when the model did not say. */
  tokens: TokenUsage | null;
  /** What it used at least, by the size of what was sent and heard, as long as the model has not said it. */
  estimate: TokenUsage | null;
  /** How often its provider searched the web for it. */
  searches: number;
  /** The provider was asked to work faster for more money. */
  isFast: boolean;
  /** What its caller knows that it cost. */
  statedCost: number | null;
  /** "open" while it may still go on; "cut" when it broke off, and nobody told what it used. */
  state: "complete" | "open" | "cut" | "failed";
  /** When it was last heard of. */
  recordedAt: string;
  /** What it had used by the last word of each day before. */
  earlier: { recordedAt: string; tokens: TokenUsage }[];
  /** By which several records of the same work are known. */
  callId: string | null;
  workerId: string | null;
};

/** Stands among the agents on API keys for the person's own server, where that is a service on the internet. */
export const OWN_SERVER = "custom-openai";

/** The engine and the model of a run, for calls that name none, and the agents that work on API keys in it. */
export type RunModel = {
  engineId: string | null;
  model: string | null;
  agentsOnApiKey?: readonly string[];
  speed?: string | null;
  /** Then none of its calls goes on. */
  hasEnded?: boolean;
};

/** A record as it was written; what it holds is for its reader to find out. */
export type LedgerRecord = Record<string, unknown>;

export const NO_TOKENS: TokenUsage = { inputTokens: 0, outputTokens: 0, cacheRead: 0, cacheCreate: 0 };

const STATES: Record<string, RecordedCall["state"]> = {
  complete: "complete",
  done: "complete",
  started: "open",
  running: "open",
  partial: "open",
  incomplete: "cut",
};

/** The kinds of receipts that tell of a model call made for a run, but for those that name its purpose. */
const HELPER_KINDS: readonly unknown[] = COST_PARTS.filter((part) => part !== "run");

/** A call out of `model_calls`. */
export function modelCall(call: LedgerRecord, run: RunModel): RecordedCall {
  const { role } = call;
  const part = !role ? "run" : HELPER_KINDS.includes(role) ? (role as CostPart) : "subagent";
  return recordedCall(part, call, run);
}

/** The call that a direct receipt of that time tells of, or null when it is about something else. */
export function helperCall(payload: LedgerRecord, run: RunModel, recordedAt: string): RecordedCall | null {
  const { kind, purpose } = payload;
  if (!HELPER_KINDS.includes(kind)) return null;
  const part = kind === "classification" && purpose === "response" ? "responseClassification" : (kind as CostPart);
  return recordedCall(part, { ...innerRecord(payload), recordedAt }, run);
}

/** A receipt's record lies in its payload, or is the payload itself. */
function innerRecord(payload: LedgerRecord): LedgerRecord {
  return ledgerRecord(payload["payload"]) ?? payload;
}

/** The latest record of a run that says on whose account its engine works. */
export function credentialOf(receipts: readonly LedgerRecord[]): LedgerRecord | null {
  const credential = receipts.findLast(({ kind }) => kind === "credential");
  return credential ? innerRecord(credential) : null;
}

/** The agents whose work the person pays by the token in the run of this credential. */
export function agentsOnApiKey(credential: LedgerRecord | null): readonly string[] {
  const agents = credential?.["agentsOnApiKey"];
  return Array.isArray(agents) ? agents : [];
}

export function recordedCall(part: CostPart, record: LedgerRecord, run: RunModel): RecordedCall {
  const text = (name: string) => (typeof record[name] === "string" ? (record[name] as string) : null);
  const engineId = text("engineId") ?? run.engineId ?? "";
  const provider = text("provider") ?? sellerOf(engineId) ?? "unknown";
  const state = record["status"] === undefined ? "complete" : (STATES[String(record["status"])] ?? "failed");
  const isUntold = record["usageUnknown"] === true;
  return {
    part,
    // Speech has no engine; it is bought with a key.
    payer: part === "narration" ? "api-key" : payerOf(engineId, provider, text("credentialKind"), run),
    provider,
    engineId,
    model: text("model") ?? run.model ?? "",
    tokens: isUntold ? null : tokensOf(ledgerRecord(record["tokens"]) ?? record),
    estimate: tokensOf(ledgerRecord(record["estimate"]) ?? {}),
    searches: typeof record["searches"] === "number" ? record["searches"] : 0,
    isFast: part === "run" && run.speed === "fast" && runEngineFamily(engineId) === "api",
    statedCost: isUntold ? null : (money(record["cost"]) ?? money(record["providerCost"])),
    state: isUntold || (state === "open" && run.hasEnded) ? "cut" : state,
    recordedAt: text("recordedAt") ?? "",
    earlier: earlierOf(record),
    callId: text("callId"),
    workerId: text("workerId"),
  };
}

/**
 * The calls of a run without what would count twice: the sum of a worker's or a helper's work whose calls are on record
 * one by one, and the records of the run's summaries before the last one, which replaces them.
 */
export function eachOnce<Call extends RecordedCall>(calls: readonly Call[], helpers: readonly Call[]): Call[] {
  const recorded = new Set(calls.flatMap(({ callId, workerId }) => [callId, workerId]));
  recorded.delete(null);
  const summaries = helpers.findLast(({ part }) => part === "summarizer");
  const isNew = (call: Call) => !recorded.has(call.callId) && !recorded.has(call.workerId);
  return [...calls, ...helpers.filter((call) => isNew(call) && (call.part !== "summarizer" || call === summaries))];
}

function sellerOf(engineId: string): string | null {
  if (ownServerModelId(engineId) !== null) return OWN_SERVER;
  return parseApiEngineId(engineId)?.provider ?? providerOfEngine(engineId);
}

function payerOf(
  engineId: string,
  provider: string,
  credentialKind: string | null,
  { agentsOnApiKey = [] }: RunModel,
): CostBasis {
  if (ownServerModelId(engineId) !== null) return agentsOnApiKey.includes(OWN_SERVER) ? "api-key" : "local";
  const served = providerOfEngine(engineId) ?? provider;
  if (credentialKind === "api-key" || (credentialKind === null && agentsOnApiKey.includes(served))) return "api-key";
  if (["ollama", "marlow", "custom-openai"].includes(served)) return "local";
  if (["codex", "claude", "claude-code"].includes(served)) return "subscription";
  if (["oauth-chatgpt", "claude-subscription", "desktop-local"].includes(credentialKind ?? "")) return "subscription";
  return served === "api" ? "api-key" : "unknown";
}

function earlierOf({ earlier = [] }: LedgerRecord): RecordedCall["earlier"] {
  return (earlier as { recordedAt: string; tokens: LedgerRecord }[]).map(({ recordedAt, tokens }) => ({
    recordedAt,
    tokens: tokensOf(tokens) ?? NO_TOKENS,
  }));
}

function tokensOf(counts: LedgerRecord): TokenUsage | null {
  const names = ["inputTokens", "outputTokens", "cacheRead", "cacheCreate"] as const;
  if (names.every((name) => counts[name] === undefined)) return null;
  const [inputTokens, outputTokens, cacheRead, cacheCreate] = names.map((name) => {
    const value = counts[name];
    return typeof value === "number" && Number.isFinite(value) ? Math.max(0, Math.round(value)) : 0;
  }) as [number, number, number, number];
  return { inputTokens, outputTokens, cacheRead, cacheCreate };
}

/** An amount of dollars, also when it was written as text; null when it is none. */
function money(value: unknown): number | null {
  const amount = typeof value === "string" && value.trim() ? Number(value) : value;
  return typeof amount === "number" && Number.isFinite(amount) && amount >= 0 ? amount : null;
}

/** An object, also when it was written as JSON text. */
function ledgerRecord(value: unknown): LedgerRecord | null {
  if (typeof value === "string") {
    try {
      return ledgerRecord(JSON.parse(value));
    } catch {
      return null;
    }
  }
  return typeof value === "object" && value !== null && !Array.isArray(value) ? (value as LedgerRecord) : null;
}
