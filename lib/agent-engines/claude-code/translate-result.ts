/*
 * Turns the line that ends a turn into its last events: parts still open are finished, usage is
 * given, the answer is shown if no text was seen before, and `done` carries the outcome. The
 * shared translate state is both read and changed on the way. Usage has to be counted early, since
 * that renews the per-model figures from which the model's name, its context window and the
 * provider details are read afterwards. The totals stay in the state, so that a later result of
 * the same process can build on them.
 */
import type { ProviderRunDetails, RunResult, TokenUsage } from "#shared/events/run-result.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { eventCounts } from "../event-counts.ts";
import { countOf, type Fields, fieldsOf, filledTextOf, isFields, numberOf, recordsOf, textOf } from "../loose-json.ts";
import { addPart, finalizeMessage, partEvent } from "./blocks.ts";
import { type ClaudeCodeTranslateState, messageOf, type Translating } from "./translate-state.ts";
import { addModelUsage, contextOf, modelUsageOf, sumOf, usageOf } from "./usage.ts";

/** What stands between here and the model answers so, when it answers at all. */
const NETWORK_STATUSES = [502, 503, 504, 511];
/**
 * Terminal reasons that endOf turns into a cancelled outcome, which carries no error.
 */
const CANCELLED = ["aborted_streaming", "aborted_tools"];

type StopReason = RunResult["stopReason"];

/**
 * Holds terminal reasons and result subtypes in one table. endOf looks up the terminal reason
 * first and the subtype second, for turns that did not end as a plain success.
 */
const FAILED_STOPS: Record<string, StopReason> = {
  max_turns: "step-cap",
  blocking_limit: "step-cap",
  budget_exhausted: "step-cap",
  structured_output_retry_exhausted: "step-cap",
  error_max_turns: "step-cap",
  error_max_budget_usd: "step-cap",
  error_max_structured_output_retries: "step-cap",
  rapid_refill_breaker: "stuck",
  prompt_too_long: "length",
};
/**
 * Read for successful turns. A reason that is not listed, such as `surprise`, comes out as
 * `unknown`.
 */
const STOPS: Record<string, StopReason> = {
  max_tokens: "length",
  model_context_window_exceeded: "length",
  tool_use: "tool-calls",
  pause_turn: "tool-calls",
  refusal: "content-filter",
  end_turn: "stop",
  stop_sequence: "stop",
};

/** The end of a turn. A process has several, when prompts came in after the model's last word. */
export function translateResult(line: Fields, { state, now, requestedModel }: Translating): TarnEvent[] {
  const ended = [...state.messages.values()].flatMap((message) => finalizeMessage(message, now));
  state.terminal = true;
  state.isUnreachable = isUnreachable(line, state);
  const elapsedMs = countOf(line["duration_ms"]);
  const { usage, cost } = countResult(line, state);
  const spent: TarnEvent = { kind: "usage", data: { ...usage, elapsedMs, cost, ...contextOf(state) } };

  // An empty or missing result text falls back to the last text seen. If that is empty too,
  // finalMessage is left out of the result.
  const finalMessage = filledTextOf(line["result"]) ?? state.lastNonEmptyText;
  // Without the check of sawText, an answer that had already streamed in would be shown a second
  // time.
  const words = !state.sawText && finalMessage ? [wordsOf(finalMessage, state, now)] : [];
  const model = modelOf(state) ?? requestedModel;
  const contextWindow = contextWindowOf(model, state);
  const firstRequestTokens = countOf(line["first_request_input_tokens"]);
  const result: RunResult = {
    ...endOf(line, state),
    ...(finalMessage && { finalMessage }),
    usage,
    elapsedMs,
    model,
    cost: cost ?? 0,
    ...(contextWindow && { contextWindow }),
    ...contextOf(state),
    ...(firstRequestTokens > 0 && { firstRequestTokens }),
    providerDetails: detailsOf(line, state),
  };
  return [...ended, spent, ...words, { kind: "done", data: { result } }];
}

/** An answer that is no model's, as a network's login page is, counts as an unknown error without a status. */
function isUnreachable(line: Fields, { lastIssue }: ClaudeCodeTranslateState): boolean {
  // After a `server_error` issue, a 503 or a missing status counts as unreachable, while a 400 or
  // 500 does not, as neither is among NETWORK_STATUSES.
  const status = numberOf(line["api_error_status"]);
  return (
    line["terminal_reason"] === "api_error" &&
    ["server_error", "unknown"].includes(lastIssue?.kind ?? "") &&
    (status === undefined || NETWORK_STATUSES.includes(status))
  );
}

/** What this process used and cost. After a resume Claude Code's own totals hold the earlier processes too. */
function countResult(line: Fields, state: ClaudeCodeTranslateState): { usage: TokenUsage; cost: number | undefined } {
  const since = line["model_usage_since_last_result"];
  // Figures since the last result are added to what the process has so far. Plain modelUsage is a
  // running total and takes the place of the old value; adding it would count earlier results
  // again.
  state.modelUsage = isFields(since)
    ? addModelUsage(state.modelUsage, modelUsageOf(since))
    : modelUsageOf(fieldsOf(line["modelUsage"]));
  const models = Object.values(state.modelUsage);
  const reported = numberOf(line["total_cost_usd"]);
  const total = reported !== undefined && reported >= 0 ? reported : undefined;
  // The reported total is passed over when figures since the last result exist, as it may include
  // earlier processes. Otherwise a missing or negative total stays undefined in the usage event
  // and becomes 0 in the result.
  const cost = isFields(since) ? models.reduce((sum, model) => sum + model.cost, 0) : total;
  // Without figures per model, the line's own usage is added to the usage at the last result: 100
  // input tokens and then 7 give 100 and 107.
  const usage = models.length > 0 ? sumOf(models) : sumOf([state.usageAtResult, usageOf(fieldsOf(line["usage"]))]);
  state.latestUsage = usage;
  state.usageAtResult = usage;
  for (const message of state.messages.values()) message.isCounted = true;
  return { usage, cost };
}

/**
 * Puts the text into a new made-up message. The open parts were finished before this one is added,
 * so it is marked final here, before its event is built.
 */
function wordsOf(text: string, state: ClaudeCodeTranslateState, now: number): TarnEvent {
  const message = messageOf(state, undefined, "result");
  const part = addPart("text", text, { message, index: 0, state, now });
  part.final = true;
  return partEvent(part, now);
}

function endOf(line: Fields, state: ClaudeCodeTranslateState): Pick<RunResult, "outcome" | "stopReason" | "error"> {
  const subtype = textOf(line["subtype"]) ?? "";
  const terminalReason = textOf(line["terminal_reason"]) ?? "";
  const stopReason = textOf(line["stop_reason"]) ?? state.lastStopReason ?? "";
  const deferred = line["deferred_tool_use"];
  // A deferred tool call makes the turn an error even when the line says success.
  if (subtype === "success" && line["is_error"] !== true && !isFields(deferred)) {
    return { outcome: "done", stopReason: STOPS[stopReason] ?? "unknown" };
  }
  const refused = stopReason === "refusal" ? "content-filter" : "error";
  const stopped = FAILED_STOPS[terminalReason] ?? FAILED_STOPS[subtype] ?? refused;
  if (CANCELLED.includes(terminalReason)) return { outcome: "cancelled", stopReason: stopped };
  // `prompt_too_long` becomes `PROMPT_TOO_LONG`; a run of other characters shrinks to one
  // underscore.
  const code = terminalReason ? terminalReason.replace(/[^a-z0-9]+/gi, "_").toUpperCase() : "FAILED";
  const errors = Array.isArray(line["errors"]) ? line["errors"].filter(filledTextOf).join("\n") : "";
  const postponed = isFields(deferred)
    ? `Claude deferred ${textOf(deferred["name"]) ?? "a tool"}, but this Desktop run cannot resume deferred tools.`
    : "";
  const reason = terminalReason || subtype || "Claude Code failed";
  const message = errors || filledTextOf(line["result"]) || postponed || reason;
  return { outcome: "error", stopReason: stopped, error: { code: `CLAUDE_CODE_${code}`, message } };
}

/** The model that answered: the one that was routed to, else the only one that was used. */
function modelOf({ resolvedModel, modelUsage }: ClaudeCodeTranslateState): string | undefined {
  // A second entry means that several models were used. Then none is picked, and the caller falls
  // back to the requested model.
  const [only, another] = Object.entries(modelUsage);
  return resolvedModel ?? (only && !another ? (only[1].canonicalModel ?? only[0]) : undefined);
}

/**
 * Looks the model up by its key, then by its canonical name. If neither gives a window, a window
 * is taken from the other models just when a single one was reported, since a choice between two
 * would be a guess.
 */
function contextWindowOf(model: string, { modelUsage }: ClaudeCodeTranslateState): number | undefined {
  const models = Object.values(modelUsage);
  const windows = models.flatMap(({ contextWindow }) => contextWindow ?? []);
  const own = modelUsage[model] ?? models.find(({ canonicalModel }) => canonicalModel === model);
  return own?.contextWindow ?? (windows.length === 1 ? windows[0] : undefined);
}

function detailsOf(line: Fields, state: ClaudeCodeTranslateState): ProviderRunDetails {
  // Keeps a missing number apart from a reported zero, so that no zero is made up for it.
  const count = (name: string) => (line[name] === undefined ? undefined : countOf(line[name]));
  const apiError = line["api_error_status"];
  const stopReason = line["stop_reason"] ?? state.lastStopReason;
  return {
    provider: "claude-code",
    ...(stopReason !== undefined && { stopReason: textOf(stopReason) ?? null }),
    terminalReason: textOf(line["terminal_reason"]),
    numTurns: count("num_turns"),
    durationApiMs: count("duration_api_ms"),
    ttftMs: count("ttft_ms"),
    ...(apiError !== undefined && { apiErrorStatus: numberOf(apiError) === undefined ? null : countOf(apiError) }),
    permissionDenials: recordsOf(line["permission_denials"]).flatMap((denial) => {
      const toolName = textOf(denial["tool_name"]);
      const toolUseId = textOf(denial["tool_use_id"]);
      return toolName && toolUseId ? [{ toolName, toolUseId }] : [];
    }),
    modelUsage: state.modelUsage,
    fastModeState: textOf(line["fast_mode_state"]),
    fastModeDisabledReason: textOf(line["fast_mode_disabled_reason"]),
    sessionModel: state.sessionModel,
    resolvedModel: state.resolvedModel,
    eventCounts: eventCounts(state.unhandled),
  };
}
