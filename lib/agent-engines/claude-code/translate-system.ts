/*
 * Turns what Claude Code reports about itself into status, session, rate-limit, reasoning,
 * retraction and tool-result events. The subtype of a line picks a handler from a table, and a
 * subtype without one is merely counted. Several handlers also write to the shared state: the
 * model noted at the start or on a fallback is the one that later statuses and the result name.
 */
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { countUnhandled } from "../event-counts.ts";
import { countOf, type Fields, fieldsOf, filledTextOf, recordsOf, textOf } from "../loose-json.ts";
import { addPart, lastPlace, partEvent } from "./blocks.ts";
import { WORKSPACE_MCP_SERVER } from "./environment.ts";
import { endTool, retract } from "./translate-messages.ts";
import {
  type ClaudeCodeTranslateState,
  messageOf,
  noteModel,
  status,
  type Translating,
  UNHANDLED_KEY_MAX,
} from "./translate-state.ts";

/**
 * Other states, such as `pending`, are not reported as failures, since the server may still
 * connect.
 */
const UNUSABLE = ["failed", "needs-auth", "disabled"];

type Translation = (line: Fields, translating: Translating) => TarnEvent[];

/**
 * The handlers named here are function declarations further down, which are hoisted and so exist
 * when the table is built.
 */
const TRANSLATIONS: Record<string, Translation> = {
  init: translateInit,
  api_retry: translateRetry,
  status: translateStatus,
  compact_boundary: ({ compact_metadata: metadata }) => status("Claude context compacted", compactionNote(metadata)),
  // Ends the call as failed. Without an id there is no call to which the denial could be tied, so
  // nothing is sent.
  permission_denied: ({ tool_use_id: toolUseId, message }, { state, now }) => {
    const id = textOf(toolUseId);
    if (!id) return [];
    const error = filledTextOf(message) ?? "Claude denied this tool call";
    return [{ kind: "tool.result", data: { id, ok: false, error, elapsedMs: endTool(id, state, now) } }];
  },
  // The refused answer is taken back first, then the change of model is announced.
  model_refusal_fallback: (line, { state }) => [
    ...retract(line["retracted_message_uuids"], "Claude retried a refused response", state),
    ...fallBack(line, state),
  ],
  model_fallback: (line, { state }) => fallBack(line, state),
  model_refusal_no_fallback: ({ content }) =>
    status("Claude could not answer", filledTextOf(content) ?? "The model refused this request"),
  session_state_changed: ({ state: session }, { state, requestedModel }) => {
    if (session === "running") return status("Claude is working", state.resolvedModel ?? requestedModel);
    return session === "requires_action" ? status("Claude needs input") : [];
  },
  thinking_tokens: (_, { state, now }) => {
    const message = messageOf(state, state.activeMessageId, "synthetic");
    // Makes a made-up message the active one, so that the next line of this kind finds it again
    // and does not open another.
    state.activeMessageId = message.id;
    // Such lines can repeat while the model thinks. One reasoning part that is still open is
    // enough.
    if ([...message.blocks.values()].some(({ kind, final }) => kind === "reasoning" && !final)) return [];
    return [partEvent(addPart("reasoning", "", { message, index: lastPlace(message, state), state, now }), now)];
  },
  informational: ({ content, text }) => status("Claude Code", textOf(content) ?? textOf(text)),
  notification: ({ content, text }) => status("Claude notification", textOf(content) ?? textOf(text)),
  tool_use_summary: translateProgress,
  task_progress: translateProgress,
  worker_shutting_down: ({ reason }) => status("Claude Code is stopping", filledTextOf(reason) ?? "host shutdown"),
};

/** What Claude Code tells of itself. */
export function translateSystem(line: Fields, translating: Translating): TarnEvent[] {
  const subtype = textOf(line["subtype"]) ?? "unknown";
  // The subtype comes from outside. A plain lookup would also find inherited names such as
  // `toString` and call them.
  if (Object.hasOwn(TRANSLATIONS, subtype)) return TRANSLATIONS[subtype]!(line, translating);
  countUnhandled(translating.state.unhandled, `system.${subtype}`, UNHANDLED_KEY_MAX);
  return [];
}

function translateInit(line: Fields, { state, requestedModel }: Translating): TarnEvent[] {
  const sessionId = textOf(line["session_id"]);
  noteModel(line["model"], state);
  // Takes the model just noted, and takes it once: a later init or fallback changes resolvedModel
  // but leaves this.
  state.sessionModel ??= state.resolvedModel;
  const servers = recordsOf(line["mcp_servers"]).map(({ name, status: connection }) => {
    return { name: textOf(name) ?? "unknown", connection: textOf(connection) ?? "pending" };
  });
  // Lets the bridge's name match when it is written with a hyphen; replace changes the first
  // hyphen alone. The bridge is kept out of the failures below because bridgeStatus reports it.
  const isBridge = ({ name }: { name: string }) => name.replace("-", "_") === WORKSPACE_MCP_SERVER;
  const failed = servers.filter((server) => !isBridge(server) && UNUSABLE.includes(server.connection));
  const failures = failed.map(({ name, connection }) => `${name}: ${connection}`).join(", ");
  return [
    ...(sessionId ? [{ kind: "session" as const, data: { sessionId } }] : []),
    ...bridgeStatus(servers.find(isBridge)?.connection, state.resolvedModel ?? requestedModel),
    ...(failures ? status("MCP tools unavailable", failures) : []),
  ];
}

/**
 * An undefined connection means that the bridge was not in the list at all, which is told apart
 * from a bridge that was listed but cannot be used.
 */
function bridgeStatus(connection: string | undefined, model: string): TarnEvent[] {
  if (connection === undefined) {
    return status("Workspace tools unavailable", "Claude Code did not load the Tarn workspace bridge");
  }
  if (UNUSABLE.includes(connection)) {
    return status("Workspace tools unavailable", `Tarn workspace bridge: ${connection}`);
  }
  return status(connection === "connected" ? "Claude Code connected" : "Connecting Claude workspace tools", model);
}

function translateRetry(line: Fields, { now }: Translating): TarnEvent[] {
  const error = filledTextOf(line["error"]) ?? "provider error";
  const attempt = countOf(line["attempt"]);
  // A missing or zero maximum shows as a question mark, as in `1/?`.
  const attempts = `${attempt}/${countOf(line["max_retries"]) || "?"}`;
  const delayMs = countOf(line["retry_delay_ms"]);
  // Either sign is enough, the error's name or the HTTP status 429. The time of the retry is the
  // current time plus the delay, so 513 ms gives now + 513.
  if (error === "rate_limit" || line["error_status"] === 429) {
    const message = `Claude is rate-limited and will retry (${attempts})`;
    return [{ kind: "rate-limit", data: { retryAt: now + delayMs, attempt, message } }];
  }
  return status("Claude Code is retrying", `${error.replaceAll("_", " ")} · attempt ${attempts} · ${delayMs}ms`);
}

function translateStatus(line: Fields, { state, requestedModel }: Translating): TarnEvent[] {
  if (line["status"] === "requesting") return status("awaiting model response", state.resolvedModel ?? requestedModel);
  if (line["status"] === "compacting") return status("Claude is compacting context");
  // Reached when the status itself says nothing that is shown. A line with neither a known status
  // nor a known compaction result gives no event.
  if (line["compact_result"] === "failed") {
    return status("Claude context compaction failed", textOf(line["compact_error"]));
  }
  return line["compact_result"] === "success" ? status("Claude context compacted") : [];
}

function fallBack(line: Fields, state: ClaudeCodeTranslateState): TarnEvent[] {
  const { original_model: original, fallback_model: fallback } = line;
  // Noted before the status goes out, so that what follows names the fallback. If the line has no
  // model, the earlier one stays.
  noteModel(fallback, state);
  const note = `${filledTextOf(original) ?? "Claude"} → ${filledTextOf(fallback) ?? "fallback"}`;
  return status("Claude retried with a fallback model", note);
}

function translateProgress({ summary, description }: Fields): TarnEvent[] {
  const note = filledTextOf(summary) ?? filledTextOf(description);
  return note ? status("Claude is working", note) : [];
}

/**
 * Counts of 995034 and 448 with 32 ms read `995,034 tokens → 448 · 32ms`. A zero before the
 * compaction is left out, but a zero after it is shown; that piece is missing just when its field
 * is.
 */
function compactionNote(metadata: unknown): string {
  const { pre_tokens: before, post_tokens: after, duration_ms: duration } = fieldsOf(metadata);
  const tokens = (count: unknown) => countOf(count).toLocaleString("en-US");
  const pieces = [
    ...(countOf(before) > 0 ? [`${tokens(before)} tokens`] : []),
    ...(after === undefined ? [] : [`→ ${tokens(after)}`]),
    ...(duration === undefined ? [] : [`· ${countOf(duration)}ms`]),
  ];
  return pieces.join(" ");
}
