import type { TarnWorker, TarnWorkstream } from "#ipc/tarn.ts";
import type { Tone } from "#kit/tones.ts";

export type WorkerStage = "waiting" | "working" | "review" | "done";

/** A thread that Tarn commissioned, as its page shows it. */
export type StagedWorker = TarnWorker & {
  /** What it was commissioned to reach; null where the forum's newest topics do not tell. */
  work: TarnWorkstream | null;
  stage: WorkerStage;
  /** There is a result that the person can accept or drop. Until then it keeps its place. */
  isReviewable: boolean;
};

export const workerStages: Record<WorkerStage, { label: string; tone: Tone }> = {
  waiting: { label: "Waiting on you", tone: "attention" },
  working: { label: "Working", tone: "active" },
  review: { label: "To review", tone: "review" },
  done: { label: "Done", tone: "success" },
};

const STAGES: Record<TarnWorkstream["status"], WorkerStage> = {
  awaiting_input: "waiting",
  running: "working",
  verifying: "working",
  stopping: "working",
  ready_for_review: "review",
  needs_attention: "review",
  accepted: "done",
  dismissed: "done",
};

export function staged(worker: TarnWorker, work: TarnWorkstream | null): StagedWorker {
  const known = work ? STAGES[work.status] : stageAlone(worker);
  const isReviewable = known === "review";
  // It has ended with a question, which can be answered or let be.
  const stage = isReviewable && worker.boardState === "waiting-on-you" ? "waiting" : known;
  return { ...worker, work, stage, isReviewable };
}

function stageAlone({ attention, boardState, reviewState }: TarnWorker): WorkerStage {
  if (attention && attention.kind !== "response") return "waiting";
  if (boardState === "working" || boardState === "queued") return "working";
  return reviewState === "open" ? "review" : "done";
}
