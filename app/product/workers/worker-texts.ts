/*
 * Turns the state of workers into the short texts and tones that the window shows. A single table
 * gives each phase its label and tone, and the summary of many workers takes its tone from there
 * by picking one leading phase. For a single worker there is a label for where its writing goes,
 * which changes its source once the worker has ended, and a list of facts from which the unknown
 * ones are left out.
 */
import type { Tone } from "#kit/tones.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import type { WorkerPhase } from "#shared/worker-management/worker-snapshot.ts";
import { counted, numberText } from "../shell/base/figure-texts.ts";
import { formatDuration } from "../shell/base/format-duration.ts";
import type { ThreadWorker } from "../transcript/workers/thread-workers.ts";

/** How a worker's phase is told and drawn; "active" marks live work. */
export const workerPhases: Readonly<Record<WorkerPhase, { label: string; tone: Tone }>> = {
  queued: { label: "Queued", tone: "active" },
  working: { label: "Working", tone: "active" },
  pausing: { label: "Pausing", tone: "active" },
  finishing: { label: "Finishing", tone: "active" },
  cancelling: { label: "Stopping", tone: "active" },
  paused: { label: "Paused by you", tone: "attention" },
  checkpoint: { label: "Checkpoint to review", tone: "review" },
  done: { label: "Finished", tone: "success" },
  error: { label: "Failed", tone: "danger" },
  cancelled: { label: "Stopped", tone: "neutral" },
};

/**
 * "queued" has the same active tone but is counted by itself. Each phase belongs to exactly one
 * count of the summary; a new one that is added to none would show only in `total`.
 */
const RUNNING: readonly WorkerPhase[] = ["working", "pausing", "finishing", "cancelling"];

export type WorkerSummary = ReturnType<typeof summarizeWorkers>;

/** How many workers stand how, in a line whose tone is that of what matters most. */
export function summarizeWorkers(workers: readonly Pick<ThreadWorker, "phase">[]) {
  const count = (...phases: readonly WorkerPhase[]) => workers.filter(({ phase }) => phases.includes(phase)).length;
  const counts = {
    running: count(...RUNNING),
    queued: count("queued"),
    paused: count("paused"),
    reviewing: count("checkpoint"),
    finished: count("done"),
    failed: count("error"),
    stopped: count("cancelled"),
  };
  // The order here is that of reading, not of weight: with two running, one paused and one failed
  // it gives "2 running · 1 paused · 1 failed".
  const detail = [
    [counts.running, "running"],
    [counts.queued, "queued"],
    [counts.paused, "paused"],
    [counts.reviewing, "awaiting checkpoint review"],
    [counts.finished, "finished"],
    [counts.failed, "failed"],
    [counts.stopped, "stopped"],
  ]
    .filter(([number]) => number !== 0)
    .map(([number, words]) => `${number} ${words}`)
    .join(" · ");
  // The first entry with a count above zero sets the tone, so one paused worker outweighs any
  // number of failed or running ones. Moving an entry changes which tone wins.
  const order: [number, WorkerPhase][] = [
    [counts.paused, "paused"],
    [counts.reviewing, "checkpoint"],
    [counts.failed, "error"],
    [counts.running, "working"],
    [counts.queued, "queued"],
    [counts.finished, "done"],
  ];
  // Reached when all are stopped, and also for an empty list: both are neutral.
  const leading = order.find(([number]) => number > 0)?.[1] ?? "cancelled";
  return { ...counts, total: workers.length, detail, tone: workerPhases[leading].tone };
}

export type Placement = { text: string; tone: "plain" | "ok" | "warn" | "error" };

/** Where a worker writes, or what became of what it wrote. */
export function workerPlacementLabel({ phase, state, isolation, integration }: ThreadWorker): Placement | null {
  // Until the end it matters where the worker writes; afterwards only what became of its changes,
  // whatever its isolation was.
  if (!hasEnded(phase)) {
    if (isolation === "worktree") return { text: "own copy", tone: "plain" };
    if (isolation !== "in-place") return null;
    return { text: state === "queued" ? "waiting for the writer ahead" : "in the folder", tone: "plain" };
  }
  // A worker that ended without an integration falls to the default and gets no label.
  switch (integration?.outcome) {
    case "applied":
      return { text: `applied · ${counted(integration.fileCount, "file")}`, tone: "ok" };
    case "conflict":
      return { text: `conflict in ${counted(integration.fileCount, "file")}`, tone: "warn" };
    case "not-applied":
      return { text: "not applied", tone: "error" };
    case "no-changes":
      return { text: "no changes", tone: "plain" };
    default:
      return null;
  }
}

/** What sort of worker it is, and what it took so far. */
export function workerMetaItems(
  worker: Pick<ThreadWorker, "agent" | "model" | "background" | "startedAt" | "endedAt" | "tokens">,
  { now, modelLabel = (model) => model }: { now: number; modelLabel?: (model: string) => string },
): { key: string; text: string }[] {
  const { agent, model, background, startedAt, endedAt, tokens } = worker;
  // Items keep this order, and an empty text drops its item. Times and tokens are compared with
  // null, so a start at 0 still counts: from 0 to 61 000 gives "1m 01s". Without an end, the time
  // runs on to `now`.
  return [
    { key: "kind", text: agent ?? "sub-agent" },
    { key: "model", text: model ? modelLabel(model) : "" },
    { key: "background", text: background ? "background" : "" },
    { key: "elapsed", text: startedAt === null ? "" : formatDuration((endedAt ?? now) - startedAt) },
    { key: "tokens", text: tokens === null ? "" : `${numberText(tokens)} tokens` },
  ].filter(({ text }) => text !== "");
}
