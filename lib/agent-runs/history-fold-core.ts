import { reflectSummary, type SummaryBudget } from "#lib/agent-engines/api/summary-reflect.ts";
import type { HistoryMessage } from "#lib/agent-engines/history/history-messages.ts";
import {
  type FileOperations,
  mergeFileOps,
  parseFileSections,
  renderFileSections,
  stripFileSections,
} from "#lib/agent-engines/summary/file-operations.ts";
import { parseSummary } from "#lib/agent-engines/summary/parse-summary.ts";
import type { RewriteRequest } from "#lib/agent-engines/summary/rewrite-prompt.ts";
import type { SummaryRequest } from "#lib/agent-engines/summary/summary-prompt.ts";
import {
  forcedHeadCount,
  SUMMARY_PREFIX,
  SUMMARY_SOURCE,
  summarizeDroppedSlice,
} from "#lib/ai-models/history-compression.ts";
import type { CompactionSummary } from "#shared/events/compaction.ts";
import { estimateTokens } from "#shared/product/token-estimate.ts";

/** The model that writes a thread's summary. */
export type HistorySummarizer = {
  summarize(request: SummaryRequest): Promise<string>;
  rewrite(request: RewriteRequest): Promise<string>;
};

/** A thread's new summary, and the first run that it does not cover. */
export type FoldedHistory = {
  folded: number;
  anchorRunId: string;
  text: string;
  structured: CompactionSummary;
  summaryTokens: number;
};

export type FoldResult = FoldedHistory | { folded: 0; reason: NoFold };
export type NoFold = "nothing_due" | "no_anchor" | "no_summarizer" | "summarizer_failed";

type FoldOptions = {
  /** Asked for only when there is something to fold. */
  summarizer(messageCount: number): Promise<HistorySummarizer | null>;
  /** What these runs did to files. */
  fileOperations(runIds: ReadonlySet<string>): FileOperations;
  budget?: Partial<SummaryBudget> | undefined;
  onSummaryError(reason: string): void;
  onRewriteError(reason: string): void;
};

/** Puts the runs that no longer fit into a thread's history into its summary, with what the summary said before. */
export async function foldHistory(history: readonly HistoryMessage[], options: FoldOptions): Promise<FoldResult> {
  const { summarizer: resolveSummarizer, fileOperations, budget, onSummaryError, onRewriteError } = options;
  const folded = forcedHeadCount(history);
  if (folded === 0) return { folded: 0, reason: "nothing_due" };
  const anchorRunId = history.slice(folded).find(({ runId }) => runId)?.runId;
  if (!anchorRunId) return { folded: 0, reason: "no_anchor" };
  const summarizer = await resolveSummarizer(folded);
  if (!summarizer) return { folded: 0, reason: "no_summarizer" };

  const head = history.slice(0, folded);
  const isSummary = ({ source }: HistoryMessage) => source === SUMMARY_SOURCE;
  // The lists of files are kept by us, so no model can garble them.
  const slice = head.map((message) =>
    isSummary(message) ? { ...message, text: stripFileSections(message.text) } : message,
  );
  const summary = await summarizeDroppedSlice({
    slice,
    summarize: (request) => summarizer.summarize(request),
    onError: onSummaryError,
  });
  if (!summary) return { folded: 0, reason: "summarizer_failed" };

  const merged = stripFileSections(summary.text.slice(SUMMARY_PREFIX.length));
  const rewrite = (request: RewriteRequest) => summarizer.rewrite(request);
  const rewritten = await reflectSummary(merged, { rewrite, budget, onError: onRewriteError });
  const runIds = new Set(head.flatMap(({ runId }) => runId ?? []));
  const files = mergeFileOps(parseFileSections(head.find(isSummary)?.text ?? ""), fileOperations(runIds));
  const text = (rewritten ?? merged).trimEnd() + renderFileSections(files);
  return { folded, anchorRunId, text, structured: parseSummary(text), summaryTokens: estimateTokens(text) };
}
