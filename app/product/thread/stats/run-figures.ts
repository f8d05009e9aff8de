import type { TokenUsage } from "#shared/events/run-result.ts";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { hasEnded } from "#shared/product/run-status.ts";

type StateFor = (runId: string) => TranscriptState | undefined;

/** Every token that was paid for, those from a cache included. */
function totalTokens(usage: TokenUsage | null | undefined): number {
  return usage ? usage.inputTokens + usage.outputTokens + usage.cacheRead + usage.cacheCreate : 0;
}

/** The tokens of a run. Its transcript counts anew when the run goes on after a pause, and its record comes later. */
export function runTokens(run: ConversationRun, state: TranscriptState | undefined): number {
  return Math.max(totalTokens(run.usage), totalTokens(state?.result?.usage ?? state?.usage));
}

/**
 * What the person pays for a run's own agent, as far as it is known. While it works, its transcript is ahead of its record;
 * what its agent states at the end may be covered by a subscription, or 0 because it does not know.
 */
export function runAgentCost(run: ConversationRun, state: TranscriptState | undefined): number | null {
  const recorded = run.billableCost ?? run.cost;
  if (hasEnded(run.status) && recorded !== null) return recorded;
  const stated = state?.result?.cost || state?.cost;
  const live = state?.billableCost ?? (recorded === null && stated ? stated : null);
  return live === null ? recorded : Math.max(recorded ?? 0, live);
}

/** Whether a run may have cost more than that: an answer was cut off, a price is not known, or it worked faster for more. */
export function isCostAtLeast(run: ConversationRun, state: TranscriptState | undefined): boolean {
  if (run.costBasis !== "api-key" || !hasEnded(run.status)) return false;
  return run.usageAccounting?.status === "partial" || runAgentCost(run, state) === null;
}

/** What a run cost with the implementers that it sent out. */
export function runTotalCost(
  run: ConversationRun,
  runs: readonly ConversationRun[],
  stateFor: StateFor,
): number | null {
  const helpers = runs.filter(({ parentRunId, botSlug }) => parentRunId === run.id && botSlug === "implementer");
  return sumKnown([run, ...helpers].map((each) => runAgentCost(each, stateFor(each.id))));
}

/** Null when nothing is known. */
export function sumKnown(values: readonly (number | null)[]): number | null {
  const known = values.filter((value) => value !== null);
  return known.length > 0 ? known.reduce((sum, value) => sum + value, 0) : null;
}

export function runDuration(run: ConversationRun, state: TranscriptState | undefined): number | null {
  return run.wallDurationMs ?? state?.result?.elapsedMs ?? null;
}

/** How full the model's context was at the latest run, from 0 to 100. */
export function contextPercent(run: ConversationRun | null, state: TranscriptState | null | undefined): number | null {
  const window = state?.result?.contextWindow ?? run?.contextWindow;
  if (!window) return null;
  const used = [state?.result?.contextTokens ?? state?.contextTokens, run?.contextTokens].find(
    (tokens) => typeof tokens === "number" && tokens > 0 && tokens <= window,
  );
  return used ? Math.round((used / window) * 100) : null;
}

export type WithDepth<Run> = { run: Run; depth: number; rootId: string };

/** Runs with what each of them started below it. One whose parent is not here stands by itself. */
export function runTreeOrder<Run extends { id: string; parentRunId: string | null }>(
  runs: readonly Run[],
): WithDepth<Run>[] {
  const ids = new Set(runs.map(({ id }) => id));
  const children = Map.groupBy(
    runs.filter(({ parentRunId }) => parentRunId !== null && ids.has(parentRunId)),
    ({ parentRunId }) => parentRunId!,
  );
  const ordered: WithDepth<Run>[] = [];
  const placed = new Set<string>();
  function place(run: Run, depth: number, rootId: string): void {
    if (placed.has(run.id)) return;
    placed.add(run.id);
    ordered.push({ run, depth, rootId });
    for (const child of children.get(run.id) ?? []) place(child, depth + 1, rootId);
  }
  for (const run of runs) if (run.parentRunId === null || !ids.has(run.parentRunId)) place(run, 0, run.id);
  // Runs that name each other as parents are reached from no root.
  for (const run of runs) place(run, 0, run.id);
  return ordered;
}
