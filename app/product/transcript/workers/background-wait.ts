/*
 * Works out which background workers a run is waiting for, and the notice to show meanwhile.
 * Workers named by the run come first; failing that, its status label or a finished answer at the
 * end of the timeline can stand as the sign of a wait. The notice turns that last inference off,
 * so it appears only where the run itself speaks of waiting.
 */
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { counted } from "../../shell/base/figure-texts.ts";
import type { ThreadWorker } from "./thread-workers.ts";

type Waiting = Pick<
  TranscriptState,
  | "waitingOnWorkers"
  | "pendingPermission"
  | "pendingQuestion"
  | "tools"
  | "statusLabel"
  | "timeline"
  | "parts"
  | "status"
>;

/**
 * Matches a label such as "Waiting on 2 background agents", in either case.
 */
const WAITING_LABEL = /\bwaiting on \d+ background (?:task|agent)/i;

/** The workers that a run waits for after its answer; without `infer`, only where it says so. */
export function awaitedBackgroundWorkers(
  state: Waiting,
  workers: readonly ThreadWorker[],
  { infer = true }: { infer?: boolean } = {},
): ThreadWorker[] {
  if (hasEnded(state.status)) return [];
  const open = workers.filter((worker) => !hasEnded(worker.phase));
  const named = open.filter(({ id, callId }) =>
    state.waitingOnWorkers.some((wanted) => wanted === id || wanted === callId),
  );
  // Named workers are returned before the checks below, so neither a pending question nor a busy
  // lead hides them, and they need not be background workers.
  if (named.length > 0) return named;

  const background = open.filter((worker) => worker.background);
  if (state.pendingPermission || state.pendingQuestion || background.length === 0) return [];
  if (leadIsBusy(state, workers)) return [];
  if (state.statusLabel && WAITING_LABEL.test(state.statusLabel)) return background;
  return infer && endsWithAnswer(state) ? background : [];
}

/** A call of the lead's own is still open, and stands for no worker that it left to itself. */
function leadIsBusy({ tools }: Waiting, workers: readonly ThreadWorker[]): boolean {
  // An open call may point to a worker by its own id, its call or its group, so all three are set
  // aside. Ended workers count too, as their call may still lack a result.
  const left = new Set(
    workers
      .filter((worker) => worker.background || hasEnded(worker.phase))
      .flatMap(({ id, callId, groupId }) => [id, callId, groupId]),
  );
  return [...tools.values()].some(
    ({ call, result }) => call.parentCallId === undefined && result === null && !left.has(call.id),
  );
}

function endsWithAnswer({ timeline, parts }: Waiting): boolean {
  // The answer must be the very last entry: a tool call after it, unfinished text or blank text
  // means the run has not answered yet.
  const last = timeline.at(-1);
  const part = last?.kind === "part" ? parts.find(({ id }) => id === last.id) : undefined;
  return part?.type === "text" && part.final && part.text.trim() !== "";
}

/** What a run says while it waits for its background agents, or null. */
export function backgroundWaitNotice(state: Waiting, workers: readonly ThreadWorker[]) {
  if (state.waitingOnWorkers.length === 0 && !WAITING_LABEL.test(state.statusLabel ?? "")) return null;
  const awaited = awaitedBackgroundWorkers(state, workers, { infer: false });
  if (awaited.length === 0) return null;
  return {
    workers: awaited,
    label: `Waiting for ${counted(awaited.length, "background agent")}`,
    names: awaited.map(({ description }) => description).join(", "),
  };
}
