/*
 * Merges what a run's tool calls, worker snapshots and planned workstreams tell into one list of
 * sub-agents. It first settles who exists, giving each worker one seat keyed by id: Task calls are
 * placed first, then snapshots that no call claimed, then placeholders for groups that have no
 * worker yet. Each seat is then filled in with its calls, timeline and messages, and its phase
 * decides its end time and controls. Snapshots mostly take precedence over calls, and calls over
 * placeholders.
 */
import type { ToolCall } from "#shared/events/tools.ts";
import type { ToolInvocation, TranscriptState, WorkerTimelineEntry } from "#shared/events/transcript-state.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import type { WorkerMessageReceipt } from "#shared/worker-management/worker-controls.ts";
import type { WorkerPhase, WorkerSnapshot } from "#shared/worker-management/worker-snapshot.ts";
import {
  modeOf,
  taskWorkstreamStubs,
  textOf,
  type WorkerMode,
  type WorkstreamStub,
  wantsBackground,
} from "./workstream-stubs.ts";

/** How a worker stands, without the ways there. */
export type WorkerState = "queued" | "working" | "paused" | "review" | "done" | "error" | "cancelled";

/** A sub-agent of a run, from whatever the run tells of it. */
export type ThreadWorker = {
  /**
   * The snapshot's worker id where there is one, else the id of the call or placeholder. It can
   * therefore change when a worker's first snapshot arrives.
   */
  id: string;
  runId: string;
  /** The call that started it alone. */
  callId: string | null;
  /** The call that started it with others. */
  groupId: string | null;
  description: string;
  prompt: string | null;
  model: string | null;
  agent: string | null;
  mode: WorkerMode | null;
  background: boolean;
  phase: WorkerPhase;
  state: WorkerState;
  startedAt: number | null;
  /**
   * Null while the worker is open, and also for an ended one when no source gives a time.
   */
  endedAt: number | null;
  tokens: number | null;
  canMessage: boolean;
  canPause: boolean;
  canCancel: boolean;
  /** It tells how it stands by itself. */
  managed: boolean;
  snapshot: WorkerSnapshot | null;
  calls: readonly ToolInvocation[];
  /**
   * Null while the worker rests or has ended, even if one of its calls still lacks a result.
   */
  activity: string | null;
  timeline: readonly WorkerTimelineEntry[];
  /** What it answered the lead. */
  report: string | null;
  error: string | null;
  messages: readonly WorkerMessageReceipt[];
  tool: ToolInvocation | null;
  isolation: NonNullable<WorkerSnapshot["isolation"]> | null;
  integration: NonNullable<WorkerSnapshot["integration"]> | null;
};

type WorkerSource = Pick<TranscriptState, "tools" | "workers" | "workerTimelines" | "workerMessages">;

type WorkersOptions = {
  runId: string;
  runEnded: boolean;
  /** In milliseconds since the epoch, once it is known. */
  runEndedAt?: number | undefined;
  /** What a tool call is busy with, in a few words. */
  activityOf?: ((call: ToolInvocation) => string) | undefined;
};

/**
 * A worker's place in the list before its details are worked out: any of the call, snapshot and
 * placeholder may be missing, but not all three.
 */
type Seat = {
  id: string;
  tool: ToolInvocation | null;
  snapshot: WorkerSnapshot | null;
  stub: WorkstreamStub | null;
  groupId: string | null;
};

/**
 * Transitional phases still count as working. The record type makes the compiler ask for an entry
 * when a phase is added.
 */
const states: Record<WorkerPhase, WorkerState> = {
  queued: "queued",
  working: "working",
  pausing: "working",
  finishing: "working",
  cancelling: "working",
  paused: "paused",
  checkpoint: "review",
  done: "done",
  error: "error",
  cancelled: "cancelled",
};

const isTask = ({ name }: ToolCall) => name === "Task";

/** The calls that start several sub-agents at once. */
export function groupCallIds({ tools }: Pick<TranscriptState, "tools">): Set<string> {
  // A group is a top-level call that either has a Task directly under it or is itself a Task with
  // a list of workstreams. If call A starts Task B and B starts Task C, only A is a group, because
  // B has a parent of its own.
  const groups = new Set<string>();
  for (const { call } of tools.values()) {
    const parent = call.parentCallId === undefined ? undefined : tools.get(call.parentCallId);
    if (isTask(call) && parent && parent.call.parentCallId === undefined) groups.add(parent.call.id);
    if (isTask(call) && call.parentCallId === undefined && Array.isArray(call.args["workstreams"])) groups.add(call.id);
  }
  return groups;
}

/** The sub-agents of a run, each once, whether a call, the engine or only a plan tells of it. */
export function buildThreadWorkers(source: WorkerSource, options: WorkersOptions): ThreadWorker[] {
  const seats = seatsOf(source);
  // Calls that have a seat are workers themselves, so they are kept out of the calls listed under
  // their parent.
  const taskIds = new Set(seats.flatMap(({ tool }) => (tool ? [tool.call.id] : [])));
  const children = Map.groupBy(
    [...source.tools.values()].filter(({ call }) => call.parentCallId !== undefined && !taskIds.has(call.id)),
    ({ call }) => call.parentCallId!,
  );
  const messages = Map.groupBy(source.workerMessages.values(), ({ workerId }) => workerId);
  return seats.map((seat) => {
    // Inner calls may be filed under the worker's id or under the id of its call. The set keeps
    // them from being listed twice when the two are equal.
    const ids = new Set([seat.id, seat.tool?.call.id ?? seat.id]);
    const calls = [...ids].flatMap((id) => children.get(id) ?? []);
    return toWorker(seat, {
      ...options,
      calls: calls.sort((one, other) => one.call.startedAt - other.call.startedAt),
      timeline: source.workerTimelines.get(seat.id) ?? source.workerTimelines.get(seat.tool?.call.id ?? "") ?? [],
      messages: (messages.get(seat.id) ?? []).toSorted((one, other) => one.sequence - other.sequence),
    });
  });
}

/**
 * The order of the three passes matters: each one fills only ids that are still free, so a richer
 * source is not replaced by a poorer one. The map's insertion order is also the order of the final
 * list.
 */
function seatsOf(source: WorkerSource): Seat[] {
  const { tools, workers } = source;
  const groups = groupCallIds(source);
  const seats = new Map<string, Seat>();
  const placed = new Set<WorkerSnapshot>();
  // If several workers name the same parent call, the last one wins here; the others get their
  // seats in the second pass.
  const byCall = new Map(
    [...workers.values()].flatMap((worker) => (worker.parentCallId ? [[worker.parentCallId, worker]] : [])),
  );

  for (const tool of tools.values()) {
    const { id: callId, parentCallId } = tool.call;
    const isNested = parentCallId !== undefined && !groups.has(parentCallId);
    // Groups stand for their members and get no seat from their own call. A Task below a call that
    // is no group, such as one started by a sub-agent, is skipped as well.
    if (!isTask(tool.call) || groups.has(callId) || isNested) continue;
    const snapshot = workers.get(callId) ?? byCall.get(callId) ?? null;
    const id = snapshot?.workerId ?? callId;
    // Marked even if the seat turns out to be taken, so that the second pass does not place the
    // same snapshot again.
    if (snapshot) placed.add(snapshot);
    if (!seats.has(id)) seats.set(id, { id, tool, snapshot, stub: null, groupId: parentCallId ?? null });
  }
  for (const snapshot of workers.values()) {
    const { workerId: id, parentCallId } = snapshot;
    if (placed.has(snapshot) || seats.has(id)) continue;
    const groupId = parentCallId !== undefined && groups.has(parentCallId) ? parentCallId : null;
    // The parent call is looked up only outside a group. Otherwise each member would take over the
    // group's prompt and result as its own.
    const parent = groupId === null && parentCallId !== undefined ? tools.get(parentCallId) : undefined;
    seats.set(id, { id, tool: tools.get(id) ?? parent ?? null, snapshot, stub: null, groupId });
  }
  for (const groupId of groups) {
    const group = tools.get(groupId)!;
    const known = [...seats.values()].filter((seat) => seat.groupId === groupId);
    // Placeholders are for a group that is still open and has no seated worker. With three
    // workstreams, the first worker to appear removes all three placeholders.
    if (group.result || known.length > 0) continue;
    for (const stub of taskWorkstreamStubs(group.call)) {
      if (!seats.has(stub.id)) seats.set(stub.id, { id: stub.id, tool: null, snapshot: null, stub, groupId });
    }
  }
  return [...seats.values()];
}

type Belongings = WorkersOptions & Pick<ThreadWorker, "calls" | "timeline" | "messages">;

function toWorker({ id, tool, snapshot, stub, groupId }: Seat, belongings: Belongings): ThreadWorker {
  const { runId, runEnded, runEndedAt, activityOf, calls, timeline, messages } = belongings;
  const call = tool?.call;
  // The end of the run is already counted in here, so the end time, controls and activity below
  // all follow from this one phase.
  const phase = phaseOf({ tool, snapshot, stub }, runEnded);
  const ended = hasEnded(phase);
  const open = !ended && !runEnded;
  // Takes the first usable time, from the snapshot down to the placeholder. The finite check skips
  // missing values and NaN but accepts 0, which a truthiness test would lose.
  const startedAt =
    [snapshot?.startedAt, call?.executionStartedAt, call?.startedAt, stub?.startedAt].find(Number.isFinite) ?? null;
  const mode = snapshot?.mode ?? modeOf(call?.args["mode"]) ?? stub?.mode ?? null;
  // Its last call may not have told its result yet.
  const isResting = ended || phase === "paused" || phase === "checkpoint";
  // The calls are sorted by start, so this is the most recently started one without a result.
  const busy = calls.findLast(({ result }) => result === null);
  // The description is the exception to the order of sources: the longer text of snapshot and call
  // wins. An agent that nothing names falls back to the mode, and a failed call without a message
  // still gets an error text.
  return {
    id,
    runId,
    callId: call && isTask(call) ? call.id : null,
    groupId,
    description:
      longest(snapshot?.description, textOf(call?.args["description"]) ?? textOf(call?.args["title"])) ??
      stub?.description ??
      "Sub-agent",
    prompt: textOf(call?.args["prompt"]) ?? stub?.prompt ?? null,
    model: snapshot?.model ?? call?.model ?? textOf(call?.args["model"]) ?? stub?.model ?? null,
    agent: snapshot?.agent ?? textOf(call?.args["agent"]) ?? textOf(call?.args["subagent_type"]) ?? stub?.agent ?? mode,
    mode,
    background: snapshot?.background ?? (call ? wantsBackground(call) : undefined) ?? stub?.background ?? false,
    phase,
    state: states[phase],
    startedAt,
    endedAt: ended ? endOf({ snapshot, tool, startedAt, runEndedAt }) : null,
    tokens: tokensOf(snapshot),
    canMessage: open && (snapshot?.canMessage ?? false),
    canPause: open && (snapshot?.canPause ?? false),
    canCancel: open && (snapshot?.canCancel ?? false),
    managed: snapshot !== null,
    snapshot,
    calls,
    activity: isResting ? null : (snapshot?.activity ?? (busy && activityOf ? activityOf(busy) : null)),
    timeline,
    report: typeof tool?.result?.result === "string" ? tool.result.result : null,
    error: snapshot?.error ?? (tool?.result?.ok === false ? (tool.result.error ?? "It failed.") : null),
    messages,
    tool,
    isolation: snapshot?.isolation ?? null,
    integration: snapshot?.integration ?? null,
  };
}

function phaseOf({ tool, snapshot, stub }: Pick<Seat, "tool" | "snapshot" | "stub">, runEnded: boolean): WorkerPhase {
  let phase: WorkerPhase = "working";
  // The snapshot goes before the call's result, because a call that sends a worker to the
  // background can return while the worker goes on. A result of "ok" with a snapshot in "working"
  // stays "working".
  if (snapshot) phase = snapshot.phase;
  else if (tool?.result) phase = tool.result.ok ? "done" : "error";
  else if (stub || tool?.call.executionState === "queued") phase = "queued";
  // Nothing can go on after its run, so a phase that is still open becomes "cancelled", while
  // "done" and "error" are kept.
  return runEnded && !hasEnded(phase) ? "cancelled" : phase;
}

type Ending = Pick<Seat, "snapshot" | "tool"> & { startedAt: number | null; runEndedAt: number | undefined };

function endOf({ snapshot, tool, startedAt, runEndedAt }: Ending): number | null {
  if (snapshot?.endedAt !== undefined) return snapshot.endedAt;
  // It was at work when its run ended, perhaps long after the call that sent it to the background.
  if (snapshot && !hasEnded(snapshot.phase)) return runEndedAt ?? snapshot.updatedAt;
  // Without an end time of its own, a start at 1,000 and a result after 500 ms give 1,500.
  if (startedAt !== null && tool?.result) return startedAt + tool.result.elapsedMs;
  return snapshot?.updatedAt ?? null;
}

/**
 * Null means that no usage was told, which differs from a sum of 0. Cache counts may be absent and
 * then add nothing.
 */
function tokensOf(snapshot: WorkerSnapshot | null): number | null {
  if (!snapshot?.usage) return null;
  const { inputTokens, outputTokens, cacheRead = 0, cacheCreate = 0 } = snapshot.usage;
  return inputTokens + outputTokens + cacheRead + cacheCreate;
}

/** A description grows while it is written, and either side may be behind. */
function longest(one: string | null | undefined, other: string | null | undefined): string | null {
  // Blank texts drop out first, so two of them give null. The sort is stable, so at equal length
  // the first argument, the snapshot's text, is kept.
  const texts = [one?.trim(), other?.trim()].filter((text): text is string => Boolean(text));
  return texts.sort((first, second) => second.length - first.length)[0] ?? null;
}
