import type { ThreadBoardState } from "#shared/product/thread-vocabulary.ts";

/** The columns of the board from left to right: the way of a thread from the first question to what is done. */
export const BOARD_COLUMNS: readonly ThreadBoardState[] = [
  "conversation",
  "research",
  "planning",
  "waiting-on-you",
  "queued",
  "working",
  "problematic",
  "uncommitted",
  "unapplied",
  "committed-no-pr",
  "pr-open",
  "pr-needs-update",
  "merged-followup",
  "done",
];
