/*
 * Sorts the items of one segment of a run into what is folded away and what stays visible. The
 * keys of the answer are worked out first, then items with nothing to draw are dropped, and what
 * is left is divided by key, so that each drawable item lands in either the history or the outside
 * list, in its original order. Answers, pinned texts, questions to the person and certain notes
 * and failures stay outside. No state is kept between calls.
 */
import { isAskUserCall } from "#shared/events/tool-calls.ts";
import type { TranscriptMessagePart, TranscriptStatus } from "#shared/events/transcript-state.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { rawToolName } from "../tools/raw-tool-name.ts";
import type { ActivityItem, ItemOf } from "./activity-items.ts";

export type TextItem = ItemOf<"part"> & { part: TranscriptMessagePart & { type: "text" } };

export type SplitOptions = {
  status: TranscriptStatus;
  isCurrent?: boolean;
  /**
   * Keeps the segment's last text in view, as waiting does, even where the segment is not the
   * current one.
   */
  beforeQuestion?: boolean;
  /** The items that are the answer, where that is known. */
  answerKeys?: readonly string[] | undefined;
  /**
   * Compared, trimmed, with the last text when a done run went on working after that text.
   */
  finalMessage?: string | undefined;
};

export type ActivitySplit = {
  /** What is folded away. */
  history: ActivityItem[];
  /**
   * These are also contained in the outside list; blank texts are left out.
   */
  answers: ActivityItem[];
  /** The answer and whatever must stay in view, as it happened. */
  outside: ActivityItem[];
  renderable: ActivityItem[];
  hasActivity: boolean;
  /** What the agent says while it works. */
  progress: TextItem | null;
  /** Calls without a result that nobody waits for any more. */
  abandonedToolKeys: ReadonlySet<string>;
  finalTextKey: string | null;
};

/** Calls that keep the run's own books. An answer may come before them. */
const BOOKKEEPING = new Set([
  "todo",
  "getcontextremaining",
  "newcontext",
  "thread__save_thread_recap",
  "thread__set_thread_title",
  "thread__report_goal_progress",
  "thread__summarize_goal",
]);

const isText = (item: ActivityItem): item is TextItem => item.kind === "part" && item.part.type === "text";
const isThought = (item: ActivityItem) => item.kind === "part" && item.part.type === "reasoning";
export const isBookkeeping = (item: ActivityItem): boolean =>
  item.kind === "tool" && BOOKKEEPING.has(rawToolName(item.invocation.call));
const isWork = (item: ActivityItem): item is ItemOf<"tool"> => item.kind === "tool" && !isBookkeeping(item);
const isBlank = ({ part }: TextItem) => part.text.trim() === "";

/** Tells the answer of a segment from the work before it, and from what the person must not miss. */
export function splitRunActivity(items: readonly ActivityItem[], options: SplitOptions): ActivitySplit {
  const { status, isCurrent = true, beforeQuestion = false } = options;
  const isWaiting = isCurrent && (status === "awaiting-question" || status === "awaiting-permission");
  const answerKeys = answersOf(items, options);
  const texts = items.filter(isText);
  const lastText = texts.at(-1);

  const renderable = items.filter((item) => item.kind !== "compaction-boundary" && isWorthDrawing(item, status));
  // An open call counts as left behind once a text or a compaction boundary starts after its end.
  // If the last text starts at 12, a call without a result that ended at 9 is abandoned, and one
  // that ended at 12 is not. A Task is exempt.
  const lastSpoken = items.findLast((item) => isText(item) || item.kind === "compaction-boundary")?.tlStart ?? -1;
  const abandoned = items.filter(
    (item) =>
      item.kind === "tool" &&
      item.invocation.call.name !== "Task" &&
      item.invocation.result === null &&
      item.tlEnd < lastSpoken,
  );

  const kept = new Set(texts.filter(isPinned).map(({ key }) => key));
  // The text that leads up to a question or a request for permission stays readable beside it.
  if (lastText && (isWaiting || beforeQuestion)) kept.add(lastText.key);
  const staysOutside = (item: ActivityItem) => kept.has(item.key) || mustStayInView(item, status);

  const outside = renderable.filter((item) => answerKeys.has(item.key) || staysOutside(item));
  const outsideKeys = new Set(outside.map(({ key }) => key));
  const history = renderable.filter(({ key }) => !outsideKeys.has(key));
  // Texts that already stand outside are passed over, so that progress does not repeat them.
  const progress = texts.findLast((item) => !outsideKeys.has(item.key) && !isBlank(item));
  return {
    history,
    answers: renderable.filter(({ key }) => answerKeys.has(key)),
    outside,
    renderable,
    hasActivity: history.length > 0 || (isCurrent && status === "streaming"),
    progress: status === "done" || isWaiting || !isCurrent ? null : (progress ?? null),
    abandonedToolKeys: new Set(abandoned.map(({ key }) => key)),
    finalTextKey: texts.findLast(({ key }) => answerKeys.has(key))?.key ?? null,
  };
}

/**
 * Tries the surest source first: the given keys, where an empty list also counts and means no
 * answer; then a plain reply still under way; then texts marked as final answer; and last the
 * closing texts of a run that has ended.
 */
function answersOf(items: readonly ActivityItem[], options: SplitOptions): ReadonlySet<string> {
  const { status, answerKeys, finalMessage = "" } = options;
  if (answerKeys) return new Set(answerKeys);
  const texts = items.filter(isText);
  const lastWork = items.findLast(isWork);
  const hasCommentary = texts.some(({ part }) => part.phase === "commentary");
  // A plain reply is the answer while it streams.
  if (!hasEnded(status) && !lastWork && !hasCommentary) return new Set(texts.map(({ key }) => key));

  const answers = new Set(texts.filter(({ part }) => part.phase === "final_answer").map(({ key }) => key));
  const last = texts.at(-1);
  if (answers.size > 0 || !last || last.part.phase === "commentary") return answers;
  const isLast = !lastWork || last.tlStart > lastWork.tlEnd;
  const isFinalMessage = finalMessage.trim() !== "" && last.part.text.trim() === finalMessage.trim();
  // Without a marked answer, the last text counts if it follows all work. In a done run it also
  // counts with work after it, if it equals the final message. A run that ended otherwise has only
  // the first way, and one still going has neither.
  if (!(status === "done" || (hasEnded(status) && isLast)) || !(isLast || isFinalMessage)) return answers;

  for (const item of items.slice(0, items.indexOf(last) + 1).reverse()) {
    if (isBookkeeping(item) || isThought(item) || (isText(item) && isBlank(item))) continue;
    if (!isText(item) || item.part.phase === "commentary") break;
    answers.add(item.key);
  }
  return answers;
}

function isWorthDrawing(item: ActivityItem, status: TranscriptStatus): boolean {
  if (item.kind !== "part" || item.part.type === "question-answered" || item.part.text.trim()) return true;
  // Thoughts that no word has come of yet.
  return item.part.type === "reasoning" && !item.part.final && status === "streaming";
}

function mustStayInView(item: ActivityItem, status: TranscriptStatus): boolean {
  switch (item.kind) {
    case "injected-prompt":
    case "review-guidance":
      return true;
    case "part":
      return item.part.type === "question-answered";
    case "advisor-note":
      return item.note.severity === "blocker";
    case "tool": {
      const { call, result } = item.invocation;
      // A Task still without a result when the run has ended stays visible, however the run ended.
      if (isAskUserCall(call) || (call.name === "Task" && !result && hasEnded(status))) return true;
      // A failed call stays out of the fold only if the run itself ended in an error; otherwise it
      // goes to the history.
      return status === "error" && result?.ok === false;
    }
    default:
      return false;
  }
}

/** What only makes sense where the reader finds it: a sketch, a diagram or a widget. */
const isPinned = ({ part }: TextItem) =>
  /^ {0,3}`{3,}\s*(?:tarn-ui|likec4|mermaid|html\s+type=["']?(?:twireframe|tvisual))\b/m.test(part.text);
