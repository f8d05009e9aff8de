/*
 * Translates each notification of the Codex App Server into run events. `translateCodexMessage`
 * looks the method up in a table and hands its parameters, the turn's state and the time to the
 * handler found there. Handlers for items and rate limits live in their own modules; plans, usage
 * and the turn's end are handled here. The state gathers usage, model and final message across
 * messages, so they must be passed in the order in which they came. "turn/completed" builds the
 * result from it, once for each turn.
 */
import type { RunResult } from "#shared/events/run-result.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { countUnhandled, eventCounts } from "../event-counts.ts";
import { countOf, type Fields, fieldsOf, filledTextOf, isFields, parseFields, textOf } from "../loose-json.ts";
import { translateRateLimits } from "./rate-limits.ts";
import { closeParts, completeItem, continuePart, startItem, UNHANDLED_KEY_MAX } from "./translate-items.ts";
import { type CodexTranslateState, NO_USAGE, usageOf, usageSince } from "./translate-state.ts";

type Translation = (params: Fields, state: CodexTranslateState, now: number) => TarnEvent[];

/**
 * For methods that are known and give no event. Leaving one out of the table would add it to the
 * unhandled counts in the turn's result.
 */
const nothing: Translation = () => [];

const TRANSLATIONS: Record<string, Translation> = {
  "thread/started": ({ thread }) => {
    const sessionId = textOf(fieldsOf(thread)["id"]);
    return sessionId ? [{ kind: "session", data: { sessionId } }] : [];
  },
  "turn/started": (_, state) => {
    // From here on `translateUsage` no longer takes a total as what the thread had used before.
    state.hasBegun = true;
    return [];
  },
  "item/started": ({ item }, state, now) => startItem(fieldsOf(item), state, now),
  "item/completed": ({ item }, state, now) => completeItem(fieldsOf(item), state, now),
  "item/agentMessage/delta": (params, state, now) => continuePart("text", params, state, now),
  "item/reasoning/summaryTextDelta": (params, state, now) => continuePart("reasoning", params, state, now),
  "item/commandExecution/outputDelta": ({ itemId, delta }) => {
    const id = textOf(itemId);
    const chunk = textOf(delta);
    return id && chunk ? [{ kind: "tool.output", data: { id, chunk, stream: "stdout" } }] : [];
  },
  "turn/plan/updated": translatePlan,
  "thread/tokenUsage/updated": translateUsage,
  "rawResponse/completed": ({ responseId }, state) => {
    if (typeof responseId === "string") state.responseId = responseId;
    return [];
  },
  "model/rerouted": ({ fromModel, toModel }, state) => {
    // An empty or missing target keeps the present model. The result and later "Task" calls read
    // it from the state.
    state.resolvedModel = textOf(toModel) || state.resolvedModel;
    return status("Codex switched models", [fromModel, toModel].filter(filledTextOf).join(" → "));
  },
  "model/safetyBuffering/updated": () => status("Codex is checking the response"),
  warning: (params) => status("Codex warning", noticeOf(params)),
  guardianWarning: (params) => status("Codex configuration notice", noticeOf(params)),
  deprecationNotice: (params) => status("Codex configuration notice", noticeOf(params)),
  configWarning: (params) => {
    const notice = noticeOf(params);
    // On Linux every start misses the program of a sandbox that our runs don't use.
    return notice?.includes("bubblewrap") ? [] : status("Codex configuration notice", notice);
  },
  "account/rateLimits/updated": ({ rateLimits }, state, now) => translateRateLimits(fieldsOf(rateLimits), state, now),
  "model/verification": () => status("Codex account verification is required"),
  "thread/compacted": () => status("Codex compacted context"),
  "mcpServer/startupStatus/updated": ({ name, error, status: state }) => {
    // `state` is the server's status here, not the turn's state. Other statuses pass without an
    // event.
    if (state !== "failed" && state !== "cancelled") return [];
    return status("MCP tools unavailable", `${textOf(name) ?? "unknown"}: ${filledTextOf(error) ?? state}`);
  },
  // The turn's end tells of an error that stays. One that Codex gets over by itself would look like silence.
  error: ({ error, willRetry }) =>
    willRetry === true ? status("Codex is retrying", textOf(fieldsOf(error)["message"])) : [],
  "turn/completed": completeTurn,

  "account/updated": nothing,
  "item/commandExecution/terminalInteraction": nothing,
  "item/fileChange/outputDelta": nothing,
  "item/fileChange/patchUpdated": nothing,
  "item/mcpToolCall/progress": nothing,
  "item/reasoning/summaryPartAdded": nothing,
  "item/reasoning/textDelta": nothing,
  "rawResponseItem/completed": nothing,
  "serverRequest/resolved": nothing,
  "thread/status/changed": nothing,
  "turn/diff/updated": nothing,
  "turn/moderationMetadata": nothing,
};

/** The run events that a notification of the App Server stands for. It keeps what it learns in the turn's state. */
export function translateCodexMessage(raw: Fields, state: CodexTranslateState, now = Date.now()): TarnEvent[] {
  const method = textOf(raw["method"]);
  if (!method) return [];
  // Only the table's own keys count, so a method called "toString" is counted as unhandled and not
  // run.
  if (Object.hasOwn(TRANSLATIONS, method)) return TRANSLATIONS[method]!(fieldsOf(raw["params"]), state, now);
  countUnhandled(state.unhandled, method, UNHANDLED_KEY_MAX);
  return [];
}

/** The id with which a prompt was sent, once the model has received it. */
export function deliveredToCodex({ method, params }: Fields): string | undefined {
  // `startItem` gives no event for a user message, so its arrival is read here, apart from the
  // translation. Each level goes through `fieldsOf`, so other messages simply end in undefined.
  const { type, clientId } = fieldsOf(fieldsOf(params)["item"]);
  return method === "item/started" && type === "userMessage" ? textOf(clientId) : undefined;
}

function status(label: string, note?: string): TarnEvent[] {
  // An empty note is left out, so the event never carries `note: ""`.
  return [{ kind: "status", data: { label, ...(note && { note }) } }];
}

const noticeOf = ({ message, summary }: Fields) => textOf(message) ?? textOf(summary);

function translatePlan({ plan }: Fields): TarnEvent[] {
  const items = (Array.isArray(plan) ? plan : []).flatMap((entry, index) => {
    const { step, status } = fieldsOf(entry);
    if (typeof step !== "string") return [];
    return [{ id: `codex-plan-${index}`, text: step, status: TODO_STATUS.get(status) ?? ("pending" as const) }];
  });
  return items.length > 0 ? [{ kind: "todo.updated", data: { items } }] : [];
}

const TODO_STATUS = new Map<unknown, "done" | "in_progress">([
  ["completed", "done"],
  ["inProgress", "in_progress"],
]);

function translateUsage({ tokenUsage }: Fields, state: CodexTranslateState, now: number): TarnEvent[] {
  const { total, last, modelContextWindow } = fieldsOf(tokenUsage);
  state.totalUsage = usageOf(fieldsOf(total));
  // A resumed thread first tells what it had used. Of the step in which it asked nobody knew until now.
  if (!state.hasBegun) state.usageBefore ??= state.totalUsage;
  // Codex gives running totals for the thread. With 1,000 input tokens before and 1,200 now, this
  // turn used 200; with nothing on record, it counts from zero.
  state.latestUsage = usageSince(state.usageBefore ?? NO_USAGE, state.totalUsage);
  // Compares the object, not its counts: it is the same one when this call has just taken the
  // total as its base, and then the turn has used nothing yet.
  if (!state.hasBegun && state.usageBefore === state.totalUsage) return [];
  // The raw input count of the last step, cached tokens included, since those fill the context
  // too.
  state.contextTokens = countOf(fieldsOf(last)["inputTokens"]);
  const contextWindow = countOf(modelContextWindow);
  // A count of 0 doesn't overwrite a window size that is already known.
  if (contextWindow > 0) state.contextWindow = contextWindow;
  return [usageEvent(state, now)];
}

function usageEvent({ latestUsage, contextTokens, startedAt }: CodexTranslateState, now: number): TarnEvent {
  const elapsedMs = Math.max(0, now - startedAt);
  return { kind: "usage", data: { ...latestUsage, elapsedMs, ...(contextTokens !== undefined && { contextTokens }) } };
}

const ENDS: Record<string, Pick<RunResult, "outcome" | "stopReason">> = {
  interrupted: { outcome: "cancelled", stopReason: "other" },
  failed: { outcome: "error", stopReason: "error" },
};

function completeTurn({ turn }: Fields, state: CodexTranslateState, now: number): TarnEvent[] {
  // A second end gives no events. A message without a proper turn doesn't mark the state as
  // terminal, so a good one can still follow.
  if (state.terminal || !isFields(turn)) return [];
  state.terminal = true;
  // An end without a status counts as failed. A status that `ENDS` doesn't list, such as
  // "completed", counts as done.
  const terminalReason = textOf(turn["status"]) || "failed";
  state.isUnreachable = terminalReason === "failed" && isUnreachable(fieldsOf(turn["error"]));
  const end = ENDS[terminalReason] ?? { outcome: "done", stopReason: "stop" };
  const { latestUsage, finalMessage, resolvedModel, contextWindow, contextTokens, responseId } = state;
  const result: RunResult = {
    ...end,
    ...(finalMessage && { finalMessage }),
    usage: latestUsage,
    elapsedMs: Math.max(0, now - state.startedAt),
    model: resolvedModel,
    cost: 0,
    contextWindow,
    contextTokens,
    providerDetails: {
      provider: "codex",
      responseId,
      resolvedModel,
      terminalReason,
      eventCounts: eventCounts(state.unhandled),
    },
    ...(end.outcome === "error" && { error: turnError(fieldsOf(turn["error"])) }),
  };
  // Open parts close before the usage, and "done" comes last. Text that was cut off is closed here
  // but doesn't become the final message, which `completeItem` sets.
  return [...closeParts(state, now), usageEvent(state, now), { kind: "done", data: { result } }];
}

/** Only the words tell: Codex gives a refused sign-in the same kind as a connection that failed, and others none. */
const isUnreachable = ({ message }: Fields) =>
  /^stream disconnected|^connection failed|^unexpected status (502|503|504|511)\b/i.test(textOf(message) ?? "");

const SIGN_IN_REFUSED = "Codex's sign-in was refused. Run `codex login` or check its API key, then try again.";
/** What stands around a provider's own words. */
const STATUS_AND_ADDRESS = /^unexpected status (\d+[^:]*): (.*?)(?:, url: .*)?$/s;

function turnError({ message, codexErrorInfo: info }: Fields): { code: string; message: string } {
  // A text, or an object whose only key is the kind of error.
  const kind = textOf(info) ?? Object.keys(fieldsOf(info))[0];
  // "usageLimitExceeded" becomes "CODEX_USAGELIMITEXCEEDED": each run of characters other than
  // letters and digits turns into one underscore, and words in camel case are not split.
  const code = kind ? `CODEX_${kind.replace(/[^a-z0-9]+/gi, "_").toUpperCase()}` : "CODEX_TURN_FAILED";
  return { code, message: readable(filledTextOf(message) ?? "Codex turn failed") };
}

function readable(message: string): string {
  // If the pattern doesn't match, the empty list leaves `status` undefined and `words` the whole
  // message. From "unexpected status 403 Forbidden: Not for you" come "403 Forbidden" and "Not for
  // you".
  const [, status, words = message] = STATUS_AND_ADDRESS.exec(message) ?? [];
  if (status?.startsWith("401")) return SIGN_IN_REFUSED;
  const answer = parseFields(words);
  // The first filled text wins, from the nested error outwards. For the words {"detail":"No such
  // model"} that is "No such model".
  const said = answer && [fieldsOf(answer["error"])["message"], answer["message"], answer["detail"]].find(filledTextOf);
  // Words that aren't JSON, or hold no message, are shown themselves. If they are empty, the
  // status stands in, and after it the whole message.
  return (textOf(said) ?? words) || status || message;
}
