import type { ModelAttachment } from "#lib/agent-engines/history/attachment-text.ts";
import type { ContextHandoff } from "#lib/agent-engines/history/context-handoff.ts";
import type { PinCandidate } from "#lib/agent-engines/history/pinned-prompts.ts";
import type { TranscriptState } from "#shared/events/transcript-state.ts";

/** An earlier run as it is replayed. */
export type HistoryRun = {
  id: string;
  prompt: string;
  transcript: TranscriptState;
  /** What the person said in its turn: its prompt, unless the application wrote that, and what they told it at work. */
  asked: readonly PinCandidate[];
  /** It was stopped or failed, perhaps before it began. */
  cutShort?: boolean;
  attachments?: readonly ModelAttachment[];
  /** The files of the prompts that the run took in while it worked. */
  injected?: readonly { runId: string; attachments: readonly ModelAttachment[] }[];
  /** What it committed, for a run that left no answer. */
  commitSummary?: string | undefined;
  /** What a review of its work found. */
  reviewFindings?: string | undefined;
  /** What the person said to pages once it had begun, and before the next run did. */
  pageFeedback?: string | undefined;
};

/** Where a run began a fresh context window. */
export type StoredBoundary = {
  id: string;
  runId: string;
  handoff: ContextHandoff;
  /** The calls with which it did so: the run is replayed from them on. */
  batchToolCallIds: readonly string[];
  createdAt: string;
  startedAt: string;
};

/** The summary of a thread's older runs. */
export type StoredSeed = {
  text: string;
  /** The oldest run that it does not cover. */
  tailStartRunId: string;
  createdAt: string;
  anchorStartedAt: string;
};

/** What stands for the runs that are not replayed. */
export type HistoryContext = {
  boundary?: StoredBoundary | undefined;
  seed?: StoredSeed | undefined;
  /** The runs since then, each with what the person said in its turn. */
  turns: readonly Pick<HistoryRun, "id" | "asked">[];
  annotation?: string | undefined;
};

/** Chooses which of a thread's finished runs, oldest first, are replayed, and what stands for the others. */
export function selectLocalHistoryRuns<Run extends Pick<HistoryRun, "id" | "asked">>(
  finished: readonly Run[],
  stored: { boundary?: StoredBoundary | undefined; seed?: StoredSeed | undefined },
  { fetchCap }: { fetchCap: number },
): { runs: Run[]; context: HistoryContext } {
  const placeOf = (runId: string | undefined) => finished.findIndex(({ id }) => id === runId);
  const boundaryAt = placeOf(stored.boundary?.runId);
  const boundary = boundaryAt < 0 ? undefined : stored.boundary;
  const chosen = chooseHistorySeed(stored.seed, boundary);
  const seedAt = placeOf(chosen?.tailStartRunId);
  const seed = seedAt < 0 ? undefined : chosen;

  const runs = finished.slice(Math.max(boundaryAt, seedAt, 0)).slice(-fetchCap);
  return { runs, context: { boundary, seed, turns: finished.slice(Math.max(boundaryAt, 0)) } };
}

/** A summary that is older than the latest fresh window says nothing that the window's notes do not. */
function chooseHistorySeed(seed: StoredSeed | undefined, boundary: StoredBoundary | undefined): StoredSeed | undefined {
  if (!seed || !boundary) return seed;
  return seed.createdAt > boundary.createdAt && seed.anchorStartedAt >= boundary.startedAt ? seed : undefined;
}
