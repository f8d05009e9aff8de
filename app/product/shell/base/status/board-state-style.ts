/*
 * Turns a thread's board state into the words, icon and tone it is shown with, and into a one-line
 * status. The styles are built once from a fixed table, and both exported functions go through the
 * same lookup, so a state the schema rejects is handled alike in both. The status line adds what
 * the thread asks of the person, taken from its attention and not from its board state.
 */
import type { IconName } from "#kit/icons.ts";
import { statusTones, type Tone } from "#kit/tones.ts";
import { type ThreadBoardState, threadBoardStateSchema } from "#shared/product/thread-vocabulary.ts";
import type { ThreadSummary } from "../thread-summary.ts";
import { attentionDetail } from "./attention.ts";

function style(tone: Tone, icon: IconName, label: string, description: string) {
  // The tone's own fields are spread in beside its name, so a caller needs no second lookup.
  // Coming last, they would win over a field of the same name.
  return { label, description, icon, tone, ...statusTones[tone] };
}
export type BoardStateStyle = ReturnType<typeof style>;

/**
 * The record type demands an entry for every state of the vocabulary, so a state added there fails
 * to compile until it has a style here. Callers share these objects and must not change them.
 */
const boardStates: Record<ThreadBoardState, BoardStateStyle> = {
  "waiting-on-you": style(
    "attention",
    "i-ph-hand-palm",
    "Waiting on you",
    "Tarn needs an answer, approval, or reply before it can continue.",
  ),
  problematic: style(
    "danger",
    "i-ph-warning-circle",
    "Stuck",
    "The latest run failed or was cancelled, or a pull request closed without merging.",
  ),
  queued: style("active", "i-ph-clock-countdown", "Queued", "The latest request is waiting to start automatically."),
  working: style("active", "i-ph-circle-notch", "Working", "A run or one of its automated finishing steps is active."),
  planning: style(
    "active",
    "i-ph-list-checks",
    "Planning",
    "This thread has a draft, review-ready, or approved plan that has not been built yet.",
  ),
  uncommitted: style(
    "review",
    "i-ph-git-diff",
    "Not committed",
    "This thread’s copy holds changes that are in no commit yet.",
  ),
  unapplied: style(
    "review",
    "i-ph-git-diff",
    "Not applied",
    "This thread’s copy holds changes that are not in your folder yet.",
  ),
  "committed-no-pr": style(
    "review",
    "i-ph-git-commit",
    "Committed",
    "Changes are saved to this thread’s branch but not yet proposed for review.",
  ),
  "pr-open": style(
    "success",
    "i-ph-git-pull-request",
    "PR open",
    "A pull request is waiting for an engineer to review and approve.",
  ),
  "pr-needs-update": style(
    "attention",
    "i-ph-git-pull-request",
    "PR needs update",
    "Newer commits are not yet included in an open pull request.",
  ),
  "merged-followup": style(
    "review",
    "i-ph-git-merge",
    "Merged · follow-up",
    "The work merged, then newer commits were added in this thread.",
  ),
  done: style(
    "success",
    "i-ph-check-circle",
    "Done",
    "Everything merged, by pull request or into the project, and there is no newer work.",
  ),
  research: style(
    "research",
    "i-ph-magnifying-glass",
    "Research",
    "The latest completed work was a read-only investigation with no code changes.",
  ),
  conversation: style(
    "neutral",
    "i-ph-chat-circle",
    "Conversation",
    "Questions and answers, with no code changes in flight.",
  ),
};

/** How a board state is told and drawn; one that this window does not know reads as a conversation. */
export function boardStateStyle(state: string | null | undefined): BoardStateStyle {
  // `safeParse` does not throw; on failure its `data` is undefined, so null, undefined and unknown
  // strings all take the fallback.
  return boardStates[threadBoardStateSchema.safeParse(state).data ?? "conversation"];
}

/** Where a thread stands, and what it asks of the person when it asks something. */
export function boardStatusLabel(thread: Pick<ThreadSummary, "boardState" | "attention">): string {
  const { label } = boardStateStyle(thread.boardState);
  const detail = attentionDetail(thread.attention);
  // A thread in "waiting-on-you" with a permission request reads "Waiting on you · approval";
  // without attention the detail is null and the label stands alone.
  return detail ? `${label} · ${detail}` : label;
}
