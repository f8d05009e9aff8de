/*
 * Works out the totals of a thread, one row per run and the state of its workspace, all as
 * computed values over the refs passed in. For each run the live state from stateFor is laid
 * beside the stored record, and the functions in run-figures decide which figure counts. The rows
 * feed the detailed data, while the short totals are computed from the runs directly. A clock
 * ticks while some run is streaming, and the short totals alone read it, so a passing second does
 * not rebuild the rows. Call it inside a component or an effect scope, which owns the watcher and
 * the timer.
 */
import { useIntervalFn } from "@vueuse/core";
import { computed, type Ref, ref, watch } from "vue";
import type { TranscriptState } from "#shared/events/transcript-state.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import { promptPreview } from "#shared/wakeups/prompt-preview.ts";
import { keepSame } from "../../shell/base/keep-same.ts";
import { runLabel } from "../../transcript/run-labels.ts";
import { isPrompt } from "../thread-runs.ts";
import {
  contextPercent,
  isCostAtLeast,
  runAgentCost,
  runDuration,
  runTokens,
  runTreeOrder,
  sumKnown,
} from "./run-figures.ts";
import {
  type Lines,
  type StatsCommit,
  type StatsRepository,
  type WorkspaceTotals,
  workspaceChanges,
} from "./workspace-changes.ts";

type ThreadStatsOptions = {
  /** All runs of the thread, newest first. */
  runs: Readonly<Ref<readonly ConversationRun[]>>;
  /**
   * Undefined where no live state is at hand; the stored figures of the run are used then. It is
   * called inside computed values, so reactive sources that it reads are tracked.
   */
  stateFor(runId: string): TranscriptState | undefined;
  latestRun: Readonly<Ref<ConversationRun | null>>;
  /**
   * A commit is tied to a row by its runId; one without it still counts in the workspace totals.
   */
  commits: Readonly<Ref<readonly StatsCommit[]>>;
  repos: Readonly<Ref<readonly StatsRepository[]>>;
  /**
   * A function, so that it is read inside the computed value. It has a say just when there are
   * neither commits nor uncommitted changes.
   */
  differing?: () => Lines | undefined;
  now?: () => number;
};

const PREVIEW = 120;

export type ThreadTotals = {
  promptCount: number;
  /**
   * Sums all runs, supporting ones included, unlike the duration, which sums prompts.
   */
  totalTokens: number;
  /**
   * Null means that no run's cost is known, which is different from a known cost of 0.
   */
  totalCost: number | null;
  /** It may have been more. */
  isCostAtLeast: boolean;
  totalDurationMs: number | null;
  ctxPct: number | null;
};

/** What a thread cost and produced, worked out from its runs whenever they change. */
export function useThreadStats(options: ThreadStatsOptions) {
  const { runs, stateFor, latestRun, commits, repos, now = Date.now } = options;

  const clock = ref(now());
  // A computed boolean, so the watcher below reacts when streaming starts or stops and not at
  // every change of the runs.
  const isStreaming = computed(() => runs.value.some(({ status }) => status === "streaming"));
  const ticking = useIntervalFn(() => (clock.value = now()), 1_000, { immediate: false });
  watch(
    isStreaming,
    (streams) => {
      // The clock stood still while nothing streamed. Without this step a new run would be
      // measured against an old time until the first tick.
      clock.value = now();
      if (streams) ticking.resume();
      else ticking.pause();
    },
    { immediate: true },
  );

  const contextPct = computed(() => contextPercent(latestRun.value, latestRun.value && stateFor(latestRun.value.id)));

  // A known duration wins. Without one, a streaming run counts from its start to the clock, and a
  // run in another state, such as queued, has null and is left out of the sum.
  function promptTime(run: ConversationRun): number | null {
    const duration = runDuration(run, stateFor(run.id));
    if (duration !== null || run.status !== "streaming") return duration;
    // The clock may lag up to a second behind a run that has just begun, so the difference could
    // be negative.
    return Math.max(0, clock.value - run.startedAt.getTime());
  }

  // Vue hands the getter its former value, undefined the first time, and keepSame receives it
  // beside the new one.
  const threadStats = computed((before?: ThreadTotals) => {
    const prompts = runs.value.filter(isPrompt);
    return keepSame(before, {
      promptCount: prompts.length,
      totalTokens: runs.value.reduce((sum, run) => sum + runTokens(run, stateFor(run.id)), 0),
      totalCost: sumKnown(runs.value.map((run) => runAgentCost(run, stateFor(run.id)))),
      isCostAtLeast: runs.value.some((run) => isCostAtLeast(run, stateFor(run.id))),
      totalDurationMs: sumKnown(prompts.map(promptTime)),
      ctxPct: contextPct.value,
    });
  });

  const threadWorkspaceStats = computed((before?: WorkspaceTotals) =>
    keepSame(
      before,
      workspaceChanges({
        commits: commits.value,
        repos: repos.value,
        fileChanges: runs.value.flatMap((run) => stateFor(run.id)?.fileChanges ?? run.fileChanges),
        differing: options.differing?.(),
      }),
    ),
  );

  const rows = computed(() => {
    // toSorted makes a copy, as the list of runs is shared and must keep its order, newest first.
    const byStart = runs.value.toSorted((one, other) => one.startedAt.getTime() - other.startedAt.getTime());
    // Numbers start at 1 for the oldest prompt. Supporting runs have none, and since 0 does not
    // occur, a plain truth check on the number tells the two apart below.
    const numbers = new Map(byStart.filter(isPrompt).map(({ id }, index) => [id, index + 1]));
    const ids = new Set(runs.value.map(({ id }) => id));
    // A run whose parent is not in this thread's list is treated as a root, or it would hang below
    // nothing.
    const isRoot = ({ parentRunId }: ConversationRun) => parentRunId === null || !ids.has(parentRunId);
    // The newest first, and below each what it started, in the order of time.
    const ordered = runTreeOrder([...byStart.filter(isRoot).reverse(), ...byStart.filter((run) => !isRoot(run))]);
    return ordered.map(({ run, depth, rootId }) => {
      const state = stateFor(run.id);
      const own = commits.value.filter(({ runId }) => runId === run.id);
      // An empty live list counts as an answer too; the stored changes are used just where there
      // is no live list.
      const changes = state?.fileChanges ?? run.fileChanges;
      // Lines come from the run's commits if it has any, else from its file changes. Adding both
      // would count the same work twice.
      const lines = own.length > 0 ? own : changes;
      const number = numbers.get(run.id);
      return {
        id: run.id,
        rootId,
        depth,
        label: number ? `Prompt ${number}` : runLabel(run),
        prompt: number ? promptPreview(run.prompt, PREVIEW) : null,
        status: run.status,
        model: run.model || null,
        tokens: runTokens(run, state),
        cost: runAgentCost(run, state),
        isCostAtLeast: isCostAtLeast(run, state),
        durationMs: runDuration(run, state),
        toolCalls: Math.max(run.toolCallCount, state?.tools.size ?? 0),
        filesChanged: changes.length,
        commits: own.length,
        additions: lines.reduce((sum, { additions }) => sum + additions, 0),
        deletions: lines.reduce((sum, { deletions }) => sum + deletions, 0),
      };
    });
  });

  const threadStatsData = computed(() => {
    // The test is for null and not for emptiness, so a prompt whose preview is an empty string
    // still counts as a prompt.
    const prompts = rows.value.filter(({ prompt }) => prompt !== null);
    const pulls = repos.value.flatMap(({ prs }) => prs);
    return {
      overall: {
        promptCount: prompts.length,
        runCount: prompts.length,
        supportingRunCount: rows.value.length - prompts.length,
        totalTokens: rows.value.reduce((sum, { tokens }) => sum + tokens, 0),
        totalCost: sumKnown(rows.value.map(({ cost }) => cost)),
        isCostAtLeast: rows.value.some((row) => row.isCostAtLeast),
        totalDurationMs: sumKnown(prompts.map(({ durationMs }) => durationMs)),
        contextPct: contextPct.value,
        toolCalls: rows.value.reduce((sum, { toolCalls }) => sum + toolCalls, 0),
        failedRuns: rows.value.filter(({ status }) => status === "error").length,
      },
      workspace: {
        ...threadWorkspaceStats.value,
        pullRequests: pulls.length,
        openPullRequests: pulls.filter(({ status }) => status === "open").length,
        uncommittedRepos: repos.value.filter(({ hasChanges }) => hasChanges).length,
      },
      rows: rows.value,
    };
  });

  return { threadStatsData, threadStats, threadWorkspaceStats };
}

export type ThreadStatsData = ReturnType<typeof useThreadStats>["threadStatsData"]["value"];
