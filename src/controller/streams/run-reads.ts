import { setImmediate as otherWork } from "node:timers/promises";
import { reduceMany } from "#shared/events/reducer.ts";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import { INITIAL_STATE } from "#shared/events/transcript-state.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import type { Run } from "../storage/runs/run.ts";
import type { Runs } from "../storage/runs/runs.ts";
import type { RunBus } from "./run-bus.ts";

/** How the transcript of each of these runs is to be read: by its events. Runs of other threads are left out. */
export function transcriptProbes(
  runs: Runs,
  threadId: string,
  runIds: readonly string[],
): Record<string, { transcript: null; live: boolean }> {
  const probes = runIds.flatMap((runId) => {
    const run = runs.find(runId);
    return run?.threadId === threadId ? [[runId, { transcript: null, live: !hasEnded(run.status) }]] : [];
  });
  return Object.fromEntries(probes);
}

/** What a tool call came to, out of all events of its run; null while it has no result. */
export async function toolResult(bus: RunBus, runId: string, toolCallId: string): Promise<{ result: unknown }> {
  const { tools } = await readTranscript(bus, runId);
  return { result: tools.get(toolCallId)?.result ?? null };
}

/** The answer with which a run ended. What one said last that failed or was stopped is none. */
export function finalMessage(
  bus: RunBus,
  { id, nextSeq, status }: Pick<Run, "id" | "nextSeq" | "status">,
): string | undefined {
  if (status !== "done") return undefined;
  const last = bus.read(id, nextSeq - 1, 1)[0]?.event;
  return last?.kind === "done" ? last.data.result.finalMessage : undefined;
}

/** What a run's events add up to. Not all of them are held at a time, for a run can have more than memory takes. */
export async function readTranscript(bus: RunBus, runId: string): Promise<TranscriptState> {
  let transcript = INITIAL_STATE;
  let page = bus.read(runId);
  while (page.length > 0) {
    transcript = reduceMany(
      transcript,
      page.map(({ event }) => event),
    );
    // Nothing of this waits by itself.
    await otherWork();
    page = bus.read(runId, page.at(-1)!.seq);
  }
  return transcript;
}
