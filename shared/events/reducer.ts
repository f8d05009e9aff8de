/*
 * Folds the events of a run, in their order, into the state of its transcript. `reduce` and
 * `project` both go through `reduceMany`, which opens one `TranscriptFold` on the starting state
 * and passes each event to `apply`. That clears an outdated status label and rate limit where the
 * agent works again, then runs the rule for the event's kind. Rules read `fold.state` and write
 * through the fold, replacing entries instead of changing them, because earlier states may share
 * them. Several return early on repeats, so that the same state object can come back.
 */
import { given } from "./given.ts";
import type { TarnEvent, TarnEventData, TarnEventKind } from "./tarn-event.ts";
import {
  findUnresolvedAskUserToolId,
  isAskUserCall,
  isBackgroundTaskAcceptance,
  mergeToolCallUpdate,
} from "./tool-calls.ts";
import { TranscriptFold } from "./transcript-fold.ts";
import { INITIAL_STATE, type InsertKind, type TranscriptState, type WorkerTimelineEntry } from "./transcript-state.ts";

/** The end of a running tool's output that a state keeps of each stream, in characters. */
export const PARTIAL_OUTPUT_CAP = 64 * 1_024;

/** The agent works again: what the status label said is over. */
export const CONTENT_EVENT_KINDS: ReadonlySet<TarnEventKind> = new Set([
  "message.part",
  "message.part.delta",
  "tool.call",
  "tool.result",
  "tool.output",
]);

/** The state after one event. An event that changes nothing leaves the very same state. */
export function reduce(state: TranscriptState, event: TarnEvent): TranscriptState {
  return reduceMany(state, [event]);
}

/** The state after these events of one run, in their order. */
export function reduceMany(state: TranscriptState, events: Iterable<TarnEvent>): TranscriptState {
  // One fold serves the whole batch, so a rule sees in `fold.state` what the events before it did.
  const fold = new TranscriptFold(state);
  for (const event of events) apply(fold, event);
  return fold.state;
}

/** The transcript that a run's events add up to. */
export function project(events: Iterable<TarnEvent>): TranscriptState {
  return reduceMany(INITIAL_STATE, events);
}

function apply(fold: TranscriptFold, event: TarnEvent): void {
  if (CONTENT_EVENT_KINDS.has(event.kind)) {
    // `statusElapsedMs` can stay behind: the next status compares its label with null, finds
    // another activity and does not take the old time over.
    if (fold.state.statusLabel) fold.change({ statusLabel: null, statusNote: null, commitProgress: null });
    fold.change({ rateLimit: null });
  }
  // Another version of the product may have stored a kind that this one does not know.
  if (Object.hasOwn(rules, event.kind)) (rules[event.kind] as Rule<TarnEventKind>)(fold, event.data);
}

type Rule<Kind extends TarnEventKind> = (fold: TranscriptFold, data: TarnEventData<Kind>) => void;

/**
 * The mapped type demands a rule for each kind, so a new kind does not compile without one. The
 * lookup in `apply` tests for an own member, since a stored kind such as "toString" would
 * otherwise find an inherited function.
 */
const rules: { readonly [Kind in TarnEventKind]: Rule<Kind> } = {
  "message.part"(fold, data) {
    // Undefined members are dropped here so that the spreads below cannot erase earlier values. A
    // part told first with `durationMs` 5 and then without it keeps the 5.
    const update = given({
      final: data.final,
      phase: data.type === "text" ? data.phase : undefined,
      durationMs: data.durationMs,
    });
    // No part stands at -1, so an event without an id always adds a new part.
    const place = data.partId === undefined ? -1 : fold.placeOfPart(data.partId);
    const part = fold.state.parts[place];
    if (!part) {
      const id = data.partId ?? nextPartId(fold);
      fold.addPart({ id, type: data.type, text: data.text, final: false, ...update });
    } else if (part.type !== "question-answered") {
      // The part's own `type` survives: only the text and the given members are replaced.
      fold.list("parts")[place] = { ...part, text: data.text, ...update };
    }
  },

  "message.part.delta"(fold, { partId, delta }) {
    const place = fold.placeOfPart(partId);
    const part = fold.state.parts[place];
    // A delta is not stored for later, so the part has to be opened first, if only with an empty
    // text. Answered questions share the id space of parts but hold no text to extend.
    if (!part || part.type === "question-answered") return;
    fold.list("parts")[place] = { ...part, text: part.text + delta };
  },

  "transcript.retract"(fold, { partIds, toolIds }) {
    const { parts, tools, timeline, subagentTodos, liveBrowserFrame } = fold.state;
    const gone = { part: new Set(partIds), tool: new Set(toolIds) };
    // The kind is checked along with the id, because inserts have ids such as "0" that could equal
    // the id of a tool.
    fold.change({
      parts: keepOnly(parts, ({ id }) => !gone.part.has(id)),
      timeline: keepOnly(timeline, ({ kind, id }) => !((kind === "part" || kind === "tool") && gone[kind].has(id))),
      liveBrowserFrame: liveBrowserFrame && gone.tool.has(liveBrowserFrame.toolCallId) ? null : liveBrowserFrame,
    });
    for (const id of gone.tool) {
      if (tools.has(id)) fold.map("tools").delete(id);
      if (subagentTodos.has(id)) fold.map("subagentTodos").delete(id);
    }
  },

  "tool.call"(fold, call) {
    const known = fold.state.tools.get(call.id);
    fold.map("tools").set(call.id, {
      call: known ? mergeToolCallUpdate(call, known.call) : call,
      result: known?.result ?? null,
    });
    // A repeated call, or one whose result came first, already has its place on a timeline.
    if (known) return;
    const item = { kind: "tool", id: call.id } as const;
    // A child call goes on its parent's timeline alone, not on the main one.
    if (call.parentCallId) workerTimeline(fold, call.parentCallId).push(item);
    else fold.list("timeline").push(item);
  },

  "tool.output"(fold, { id, chunk, stream }) {
    const tool = fold.state.tools.get(id);
    if (!tool) return;
    const output = tool.partialOutput ?? { stdout: "", stderr: "" };
    // The cut comes after joining, so the newest characters survive. With 70,000 characters and
    // then one more, the last 65,536 are kept.
    fold.map("tools").set(id, {
      ...tool,
      partialOutput: { ...output, [stream]: (output[stream] + chunk).slice(-PARTIAL_OUTPUT_CAP) },
    });
  },

  "tool.frame"(fold, { id, jpeg, url }) {
    // The time is read from the clock, so folding the same event twice can give different stamps.
    fold.change({ liveBrowserFrame: { toolCallId: id, jpeg, ...(url && { url }), updatedAt: Date.now() } });
    const tool = fold.state.tools.get(id);
    if (tool) fold.map("tools").set(id, { ...tool, liveFrame: jpeg });
  },

  "tool.media"(fold, { id, result }) {
    const tool = fold.state.tools.get(id);
    // Pieces of a recording add up: a later `segment` joins an earlier `recordingKey`.
    if (tool) fold.map("tools").set(id, { ...tool, media: { ...tool.media, ...result } });
  },

  "tool.result"(fold, result) {
    const tool = fold.state.tools.get(result.id);
    // A guide's result is not overwritten by a plain one that follows it.
    if (tool?.result?.guideConsultation && !result.guideConsultation) return;
    // Starting a background task yields a successful result at once, which only says that the task
    // was accepted. The call stays open until a result comes that has a `backgroundJobId` or
    // another text.
    if (tool?.call.name === "Task" && result.ok && !result.backgroundJobId) {
      if (isBackgroundTaskAcceptance(result.result)) return;
    }
    if (tool) {
      // The live frame goes once there is a result, while partial output and media stay.
      const { liveFrame: _, ...rest } = tool;
      fold.map("tools").set(result.id, { ...rest, result });
      return;
    }
    // The placeholder keeps the result until the call comes and is merged into it.
    fold.map("tools").set(result.id, { call: { id: result.id, name: "Fallback", args: {}, startedAt: 0 }, result });
    fold.list("timeline").push({ kind: "tool", id: result.id });
  },

  // The window acts on these two; they are no part of the transcript.
  "browser.command"() {},
  "browser.cancel"() {},

  "file.change"(fold, change) {
    fold.put("fileChanges", "path", change);
  },

  "file.changes"(fold, { files }) {
    // The list replaces whatever single `file.change` events had gathered.
    fold.change({ fileChanges: files, fileChangesMeasured: true });
  },

  "permission.ask"(fold, ask) {
    fold.change({ status: "awaiting-permission", pendingPermission: ask });
  },

  "question.ask"(fold, ask) {
    fold.change({ status: "awaiting-question", pendingQuestion: ask });
  },

  "question.answered"(fold, { token, answer, answeredAt }) {
    const { tools, status, pendingQuestion } = fold.state;
    const answered = pendingQuestion?.token === token ? pendingQuestion : null;
    // The prompt of the matching question picks the right tool when several questions are open.
    const toolId = findUnresolvedAskUserToolId(fold.state, answered?.prompt);
    const tool = toolId === null ? undefined : tools.get(toolId);
    // True when no question's tool exists, not even a settled one. A repeated answer to a settled
    // tool therefore does not turn into a part.
    const plain = !tool && ![...tools.values()].some(({ call }) => isAskUserCall(call));
    // The answered part has the token as its id, which is how a repeat is recognized.
    if (plain && fold.placeOfPart(token) >= 0) return;

    fold.change({
      pendingQuestion: answered ? null : pendingQuestion,
      status: status === "awaiting-question" ? "streaming" : status,
    });
    if (tool) {
      const { id, startedAt } = tool.call;
      // An answer stamped before the call began counts as 0, not as a negative time.
      const elapsedMs = answeredAt === undefined ? 0 : Math.max(0, answeredAt - startedAt);
      fold.map("tools").set(id, { ...tool, result: { id, ok: true, result: answer, elapsedMs } });
    } else if (plain) {
      const at = answeredAt === undefined ? {} : { answeredAt };
      fold.addPart({ id: token, type: "question-answered", prompt: answered?.prompt ?? "", answer, ...at });
    }
  },

  status(fold, { label, note, elapsedMs, commitProgress }) {
    const { state } = fold;
    // An open question's tool gets its result with the answer, so until then a status does not end
    // the wait. Without such a tool, the next status ends it.
    const stillAsked = state.status === "awaiting-question" && findUnresolvedAskUserToolId(state) !== null;
    const waits =
      state.status === "awaiting-permission" || state.status === "awaiting-question" || state.status === "idle";
    // The new values are worked out from the state before this event: under an unchanged label, a
    // status without `elapsedMs` keeps the earlier time.
    fold.change({
      statusLabel: label,
      statusNote: note ?? null,
      statusElapsedMs: elapsedMs ?? (label === state.statusLabel ? state.statusElapsedMs : null),
      commitProgress: label === "committing changes" ? (commitProgress ?? state.commitProgress) : null,
      rateLimit: null,
      status: waits && !stillAsked ? "streaming" : state.status,
      pendingPermission: state.status === "awaiting-permission" ? null : state.pendingPermission,
      pendingQuestion: state.status === "awaiting-question" && !stillAsked ? null : state.pendingQuestion,
    });
  },

  session(fold, { sessionId }) {
    const { status } = fold.state;
    fold.change({
      sessionId,
      status: status === "idle" ? "streaming" : status,
      statusLabel: null,
      statusNote: null,
      commitProgress: null,
    });
  },

  "rate-limit"(fold, rateLimit) {
    fold.change({ rateLimit });
  },

  "summarization.start"(fold, start) {
    fold.change({ summarizing: start });
    // The boundary takes the place that the coming compaction will have in its list: with none
    // stored yet, both get the id "0".
    showInsert(fold, "compaction-boundary", fold.state.compactions.length);
  },

  "summarization.end"(fold, compaction) {
    const { contextWindowId } = compaction;
    // Compactions without a window id cannot be told apart and are all kept.
    if (contextWindowId && fold.state.compactions.some((kept) => kept.contextWindowId === contextWindowId)) return;
    fold.change({ summarizing: null });
    // `push` returns the new length, so one less is the place of the entry. Timeline ids depend on
    // these places, so the lists must only grow at the end.
    showInsert(fold, "compaction", fold.list("compactions").push(compaction) - 1);
  },

  "advisor.note"(fold, note) {
    showInsert(fold, "advisor-note", fold.list("advisorNotes").push(note) - 1);
  },

  "advisor.unavailable"(fold, data) {
    if (fold.state.advisorUnavailable.some((kept) => kept.reason === data.reason)) return;
    showInsert(fold, "advisor-unavailable", fold.list("advisorUnavailable").push(data) - 1);
  },

  "prompt.injected"(fold, prompt) {
    if (prompt.runId && fold.state.injectedPrompts.some((kept) => kept.runId === prompt.runId)) return;
    showInsert(fold, "injected-prompt", fold.list("injectedPrompts").push(prompt) - 1);
  },

  "review.guidance"(fold, guidance) {
    if (fold.state.reviewGuidance.some((kept) => kept.id === guidance.id)) return;
    showInsert(fold, "review-guidance", fold.list("reviewGuidance").push(guidance) - 1);
  },

  "todo.updated"(fold, { items, parentCallId }) {
    if (parentCallId) fold.map("subagentTodos").set(parentCallId, items);
    else fold.change({ todos: items });
  },

  stage(fold, stage) {
    fold.put("stages", "stage", stage);
  },

  "setup.step"(fold, step) {
    const earlier = fold.state.setupSteps.find(({ id }) => id === step.id);
    // A later report inherits what it omits, but the first start always wins: reports with 1 and
    // then 7 leave 1.
    fold.put("setupSteps", "id", {
      id: step.id,
      parentId: step.parentId ?? earlier?.parentId ?? null,
      label: step.label,
      category: step.category,
      status: step.status,
      startedAt: earlier?.startedAt ?? step.startedAt,
      elapsedMs: step.elapsedMs ?? earlier?.elapsedMs ?? null,
      note: step.note ?? earlier?.note ?? null,
      error: step.error ?? earlier?.error ?? null,
    });
  },

  usage(fold, data) {
    const { inputTokens, outputTokens, cacheRead, cacheCreate, elapsedMs, ...figures } = data;
    fold.change({ ...figures, elapsedMs, usage: { inputTokens, outputTokens, cacheRead, cacheCreate } });
    if (elapsedMs === undefined) return;
    const at = fold.state.timeline.length;
    const checkpoints = fold.list("elapsedCheckpoints");
    // There is one checkpoint for each length of the timeline, and the latest time replaces the
    // one before.
    if (checkpoints.at(-1)?.at === at) checkpoints.pop();
    checkpoints.push({ at, elapsedMs });
  },

  done(fold, { result }) {
    const { usage, error } = fold.state;
    const { inputTokens, outputTokens, cacheRead, cacheCreate } = result.usage;
    // A run that ends with four zero counts takes the usage gathered earlier, if there is any.
    const unreported = inputTokens + outputTokens + cacheRead + cacheCreate === 0;
    // Members that the result omits arrive here as undefined and must not clear the state: a
    // context of 12 tokens from an earlier usage event outlasts a `done` without one. The first
    // recorded error is kept over that of the result.
    fold.change({
      ...OVER,
      status: result.outcome,
      result: unreported && usage ? { ...result, usage } : result,
      usageAccounting: result.usageAccounting,
      contextTokens: result.contextTokens,
      error: result.outcome === "error" ? (error ?? result.error ?? null) : error,
    });
  },

  error(fold, error) {
    const { usage, usageAccounting, cost, elapsedMs } = error;
    fold.change({ ...OVER, status: "error", error, usage, usageAccounting, cost, elapsedMs });
  },

  "worker.state"(fold, snapshot) {
    const kept = fold.state.workers.get(snapshot.workerId);
    // Snapshots may come late or twice, so only a higher revision replaces the kept one.
    if (!kept || kept.revision < snapshot.revision) fold.map("workers").set(snapshot.workerId, snapshot);
  },

  "worker.message"(fold, receipt) {
    const kept = fold.state.workerMessages.get(receipt.id);
    // A message that was delivered never goes back to "queued".
    if (kept && kept.delivery !== "queued" && receipt.delivery === "queued") return;
    fold.map("workerMessages").set(receipt.id, receipt);
  },

  "worker.control"(fold, receipt) {
    fold.map("workerControls").set(receipt.id, receipt);
  },

  "worker.output"(fold, { workerId, kind, partId, text }) {
    const entries = workerTimeline(fold, workerId);
    const last = entries.at(-1);
    // Only the last entry can grow. If a tool call came in between, the same `partId` starts a new
    // entry after it, which keeps the order of events.
    if (last && last.kind !== "tool" && last.partId === partId) {
      entries[entries.length - 1] = { ...last, text: last.text + text };
    } else {
      entries.push({ kind, partId, text });
    }
  },

  "workers.waiting"(fold, { waitingOn }) {
    fold.change({ waitingOnWorkers: [...waitingOn] });
  },
};

/** What no ended run has. */
const OVER = {
  pendingPermission: null,
  pendingQuestion: null,
  rateLimit: null,
  summarizing: null,
  commitProgress: null,
  liveBrowserFrame: null,
  waitingOnWorkers: [],
} satisfies Partial<TranscriptState>;

/** The id of a part that came without one: the next number that no part has. */
function nextPartId(fold: TranscriptFold): string {
  let number = fold.state.parts.length;
  // Counting alone can hit a taken number after a retraction: with only "p1" left, the length is
  // 1, so the search moves on to "p2".
  while (fold.placeOfPart(`p${number}`) >= 0) number++;
  return `p${number}`;
}

/** Shows an entry of one of the state's own lists, by its place there. */
function showInsert(fold: TranscriptFold, kind: InsertKind, place: number): void {
  fold.list("timeline").push({ kind, id: String(place) });
}

function workerTimeline(fold: TranscriptFold, id: string): WorkerTimelineEntry[] {
  const timelines = fold.map("workerTimelines");
  const entries = fold.ownList(timelines.get(id) ?? []);
  // The list to write to may not be the one in the map, so it is put back before the caller
  // changes it.
  timelines.set(id, entries);
  return entries;
}

/** The same list when every item stays. */
function keepOnly<Item>(list: readonly Item[], stays: (item: Item) => boolean): readonly Item[] {
  // `filter` makes a new array even when nothing is removed, which would make the state look
  // changed.
  return list.every(stays) ? list : list.filter(stays);
}
