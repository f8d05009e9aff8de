/*
 * Summarizes in the background the runs that no longer fit a thread's replayed history. `request`
 * starts one loop per thread, `#follow`, which calls `run` and then looks whether another run
 * ended meanwhile. `run` loads the history, lets `foldHistory` decide what is due and ask the
 * model through `#summarizer`, and stores the summary with the run. A setting per thread names the
 * run last checked, by which `recover` finds after a start what was left undone. `close` aborts
 * the signal shared by the loops and the model calls.
 */
import { randomUUID } from "node:crypto";
import { resolveHistoryWindow } from "#lib/agent-engines/history/history-window.ts";
import { extractFileOps, mergeFileOps } from "#lib/agent-engines/summary/file-operations.ts";
import { rewritePrompt } from "#lib/agent-engines/summary/rewrite-prompt.ts";
import {
  foldInputTokens,
  foldOutputTokens,
  HistoryDoesNotFit,
  LEAST_CONTEXT_WINDOW,
  summarizeInParts,
} from "#lib/agent-engines/summary/summarize-in-parts.ts";
import { SUMMARIZER_INSTRUCTIONS } from "#lib/agent-engines/summary/summary-prompt.ts";
import { buildLocalHistory } from "#lib/agent-runs/history/build-history.ts";
import { type FoldResult, foldHistory, type HistorySummarizer } from "#lib/agent-runs/history-fold-core.ts";
import { estimateTokens } from "#shared/product/token-estimate.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { inTime } from "#shared/waiting.ts";
import { localModelEndpoint, type ModelCallReport, type ModelTransport } from "../classifier/endpoint.ts";
import { type ModelTarget, makerOfTarget } from "../classifier/model-target.ts";
import type { ClassifierSelection } from "../classifier/selection.ts";
import { payerOfTarget } from "../classifier/usage-receipts.ts";
import type { Usage } from "../pricing/usage.ts";
import { latestFinishedRuns } from "../storage/history/stored-context.ts";
import type { Runs } from "../storage/runs/runs.ts";
import type { Settings } from "../storage/settings.ts";
import { type HistoryDeps, loadLocalHistory } from "./preparation/load-history.ts";

/**
 * Three minutes for a single model call, unless the transport brings a limit of its own. A fold in
 * several parts may take longer.
 */
const FOLD_SUMMARIZER_TIMEOUT_MS = 180_000;
const CLOSE_TIMEOUT_MS = 1_500;

type LocalHistoryFoldOptions = HistoryDeps & {
  runs: Pick<Runs, "find" | "listForThread">;
  usage: Pick<Usage, "record">;
  settings: Pick<Settings, "get" | "set">;
  selection: Pick<ClassifierSelection, "target">;
  transport: ModelTransport;
  installationId: string;
  /** A thread has a new summary. */
  folded(threadId: string, runId: string): void;
};

/**
 * Keeps what slides out of threads' histories: after a run, in the background, it is put into the thread's summary, from
 * which the next run goes on.
 */
export class LocalHistoryFold {
  readonly #options: LocalHistoryFoldOptions;
  readonly #closing = new AbortController();
  /**
   * One entry for each thread whose loop is going. It keeps two folds of the same thread from
   * running side by side and storing summaries over the same runs.
   */
  readonly #running = new Map<string, Promise<void>>();
  /** The latest run that ended in a thread while its history was being folded. */
  readonly #again = new Map<string, string>();

  constructor(options: LocalHistoryFoldOptions) {
    this.#options = options;
  }

  /** Looks after the thread's history now that the run has ended. Nobody waits for that, and nothing fails by it. */
  request(runId: string): void {
    const run = this.#options.runs.find(runId);
    // Runs with a parent are stages of another run, and don't set off a fold.
    if (this.#closing.signal.aborted || !run || run.parentRunId) return;
    const { threadId } = run;
    // Only the newest request is kept. If runs 25, 26 and 27 end in quick succession, 25 starts
    // the loop, 27 replaces 26, and the loop goes on with 27. `#follow` awaits before it deletes
    // its entry, so the entry set here can't outlive the loop.
    if (this.#running.has(threadId)) this.#again.set(threadId, runId);
    else this.#running.set(threadId, this.#follow(threadId, runId));
  }

  async #follow(threadId: string, runId: string): Promise<void> {
    const { folded, log } = this.#options;
    for (
      let next: string | undefined = runId;
      next && !this.#closing.signal.aborted;
      next = this.#again.get(threadId)
    ) {
      // Cleared before the fold and not after it, or a request that arrives during the fold would
      // be wiped out unseen.
      this.#again.delete(threadId);
      try {
        const result = await this.run(threadId, next);
        if (result.folded > 0) folded(threadId, next);
        // Settled means that another try for the same run would find nothing more to do. With any
        // other reason, or after an error, the setting stays as it was, and `recover` tries again
        // at the next start.
        const isSettled = !("reason" in result) || result.reason === "nothing_due" || result.reason === "no_anchor";
        if (isSettled) this.#remember(threadId, next);
      } catch (error) {
        log(`The history fold for thread ${threadId} failed.`, error);
      }
    }
    // Nothing waits between the last look for another request and this.
    this.#running.delete(threadId);
  }

  #remember(threadId: string, runId: string): void {
    const { log, settings } = this.#options;
    // A failed write costs only a repeated check, so it must not end the loop, which still has to
    // take its entry out of `#running`.
    try {
      settings.set(settingKey(threadId), runId);
    } catch (error) {
      log(`Could not remember the history fold for thread ${threadId}; the next start checks it again.`, error);
    }
  }

  /** Looks after the threads that the last controller had no time for, one after another. Gives how many those were. */
  async recover(): Promise<number> {
    const { database, log, settings } = this.#options;
    let requested = 0;
    try {
      for (const { threadId, runId } of latestFinishedRuns(database, leastRuns(foldWindow()))) {
        if (this.#closing.signal.aborted) break;
        // Skips threads that a fresh request already looks after, and those whose latest finished
        // run was checked before. A thread that got a newer run since then no longer matches and
        // is checked again.
        if (this.#running.has(threadId) || settings.get(settingKey(threadId)) === runId) continue;
        this.request(runId);
        requested++;
        // Waits for this thread before the next one is requested, so a start with many threads
        // doesn't send all their summaries to the model at once.
        await this.#running.get(threadId);
      }
    } catch (error) {
      log("Could not check the threads for history folds left from the last session.", error);
    }
    return requested;
  }

  /** Folds the thread's history once. The run pays for it and keeps the summary. */
  async run(threadId: string, runId: string): Promise<FoldResult> {
    const { log, usage } = this.#options;
    const window = foldWindow();
    // The same least number of runs is asked for here as in `recover`, so that enough history is
    // loaded to tell whether something has slid out.
    const loaded = await loadLocalHistory(this.#options, {
      threadId,
      untilUnfinished: true,
      minReplay: leastRuns(window),
    });
    if (!loaded) return { folded: 0, reason: "nothing_due" };
    const { prior, historyContext: context } = loaded;
    // The list of files is taken from the transcripts of the folded runs and not from the model's
    // answer, so it doesn't depend on what the model chose to mention.
    const result = await foldHistory(buildLocalHistory(prior, { visionCapable: false, context, window }), {
      summarizer: (messageCount) => this.#summarizer(threadId, runId, messageCount),
      fileOperations: (runIds) =>
        mergeFileOps(...prior.filter(({ id }) => runIds.has(id)).map(({ transcript }) => extractFileOps(transcript))),
      onSummaryError: (reason) => log(`The history fold summarizer failed on thread ${threadId}: ${reason}`),
      onRewriteError: (reason) =>
        log(`The summary rewrite failed on thread ${threadId}; keeping the merged summary: ${reason}`),
    });
    // A result with a reason carries no summary, so nothing is stored and the history stays as it
    // was.
    if ("reason" in result) return result;
    const { anchorRunId: tailStartRunId, text, structured } = result;
    // The summary is stored as a write of the run. `tailStartRunId` marks where the replayed part
    // begins: when runs 0 to 9 of 18 are folded, the next history starts with run 10. The random
    // id makes each fold a write of its own.
    usage.record(runId, {
      kind: "direct",
      writeId: `history-fold:${randomUUID()}`,
      payload: { kind: "compactionSummary", payload: { tailStartRunId, text, structured } },
    });
    return result;
  }

  async #summarizer(threadId: string, runId: string, messageCount: number): Promise<HistorySummarizer | null> {
    // The engine of the run is handed to the selection, undefined if the run is gone.
    const answer = await this.#options.selection.target(this.#options.runs.find(runId)?.intent.engineId);
    if (!answer.ok) {
      this.#options.log(
        `History fold due on thread ${threadId} (${messageCount} slid-out messages) but no classification model is ready; the dispatch folds instead.`,
      );
      // Null instead of an error: the fold ends without a summary, isn't remembered as checked,
      // and stays due.
      return null;
    }
    const { target } = answer;
    const contextWindow = target.option.contextWindow ?? LEAST_CONTEXT_WINDOW;
    // Shared by both ways of asking, so the log names the model and its window whichever of them
    // was too large.
    const doesNotFit = () =>
      new Error(`The history to fold does not fit ${target.option.modelId}'s ${contextWindow} tokens of context.`);
    return {
      summarize: ({ slice, targetTokens }) =>
        summarizeInParts({ slice, targetTokens, contextWindow }, (prompt, count) =>
          this.#ask(runId, target, {
            prompt,
            maxOutputTokens: foldOutputTokens(contextWindow, targetTokens),
            dropped: count,
          }),
        ).catch((error) => {
          // Only the error about size is reworded; timeouts, aborts and failures of the model pass
          // through unchanged.
          throw error instanceof HistoryDoesNotFit ? doesNotFit() : error;
        }),
      rewrite: async (request) => {
        const { targetTokens } = request;
        const prompt = rewritePrompt(request);
        // A rewrite goes out as one prompt and isn't split as `summarize` does, so its size,
        // instructions included, is checked before the model is called.
        const size = estimateTokens(SUMMARIZER_INSTRUCTIONS) + estimateTokens(prompt);
        if (size > foldInputTokens(contextWindow, targetTokens)) throw doesNotFit();
        const maxOutputTokens = foldOutputTokens(contextWindow, targetTokens);
        return this.#ask(runId, target, { prompt, maxOutputTokens, dropped: 1 });
      },
    };
  }

  async #ask(
    runId: string,
    target: ModelTarget,
    { prompt, maxOutputTokens, dropped }: { prompt: string; maxOutputTokens: number; dropped: number },
  ): Promise<string> {
    // The limit is taken out of the transport so that the endpoint and the signal below use the
    // same one. The signal also ends the call as soon as the fold is closed.
    const { timeoutMs = FOLD_SUMMARIZER_TIMEOUT_MS, ...transport } = this.#options.transport;
    const endpoint = localModelEndpoint(
      target,
      { ...transport, timeoutMs },
      { format: "text", label: "summarizer", onCall: (call) => this.#recordCall(runId, target, { ...call, dropped }) },
    );
    const { text } = await endpoint.complete({
      messages: [
        { role: "system", content: SUMMARIZER_INSTRUCTIONS },
        { role: "user", content: prompt },
      ],
      maxOutputTokens,
      signal: AbortSignal.any([this.#closing.signal, timeLimit(timeoutMs)]),
    });
    return text;
  }

  /** As a call of its own: of the summaries that an engine reports only the last one counts, as a sum. */
  #recordCall(runId: string, target: ModelTarget, call: ModelCallReport & { dropped: number }): void {
    const { installationId, log, usage } = this.#options;
    // `ok` becomes the status and `tokens` is left out where none were reported; the rest of the
    // report is passed on as it is.
    const { tokens, ok, ...told } = call;
    const callId = `summarizer:history-fold:${randomUUID()}`;
    // Called from within the model call, so a failed record is logged and not thrown: the answer
    // is still good for the summary.
    try {
      usage.record(runId, {
        kind: "modelCall",
        writeId: callId,
        payload: {
          callId,
          revision: 1,
          role: "summarizer",
          source: "history-fold",
          status: ok ? "complete" : "failed",
          engineId: target.engineId,
          provider: makerOfTarget(target),
          model: target.option.modelId,
          ...(tokens && { tokens }),
          ...(told.estimate && { usageUnknown: true }),
          ...told,
          installationId,
          ...payerOfTarget(target),
        },
      });
    } catch (error) {
      log(`Could not record the history fold's usage on run ${runId}.`, error);
    }
  }

  /** Waits until nothing is being folded. */
  async idle(): Promise<void> {
    // Covers the threads being folded at the moment of the call, with the follow-up requests that
    // their loops take on.
    await Promise.allSettled(this.#running.values());
  }

  /** Stops folding, and waits a while for what is to be stored. Never fails. */
  async close(timeoutMs: number = CLOSE_TIMEOUT_MS): Promise<void> {
    // The abort comes first: it cancels calls under way and keeps loops from taking another run.
    // Otherwise the wait would run out while a model still writes.
    this.#closing.abort();
    await inTime(this.idle(), timeoutMs, () => {});
  }
}

/** The window of the next run's history, with all that has slid out of it to be folded now. */
function foldWindow() {
  // Setting `foldNowRuns` to `foldMinRuns` makes a fold due here as soon as the smallest foldable
  // number of runs has slid out.
  const window = resolveHistoryWindow();
  return { ...window, foldNowRuns: window.foldMinRuns };
}

/** With fewer runs nothing can have slid out. */
const leastRuns = ({ minRuns, foldNowRuns }: ReturnType<typeof foldWindow>) => minRuns + foldNowRuns;

/**
 * For thread `t1` the key is `history-fold.checked:t1`, and its value is the id of the run last
 * checked.
 */
const settingKey = (threadId: string) => `history-fold.checked:${threadId}`;
