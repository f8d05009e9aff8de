import { z } from "zod";

/** What wrote a thread's latest prompt when a person did not. */
const THREAD_PROMPT_KINDS = ["code_review", "goal", "retry", "continuation", "github", "automation"] as const;
export const threadPromptKindSchema = z.enum(THREAD_PROMPT_KINDS);
export type ThreadPromptKind = z.infer<typeof threadPromptKindSchema>;

/** Where a thread stands on the threads board, in the board's order. */
export const THREAD_BOARD_STATES = [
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
  "research",
  "conversation",
] as const;
export const threadBoardStateSchema = z.enum(THREAD_BOARD_STATES);
export type ThreadBoardState = z.infer<typeof threadBoardStateSchema>;

/** How a thread's runs treat the workspace; with "auto" the mode is chosen for each prompt. */
export const threadModeSettingSchema = z.enum(["auto", "asking", "implementing", "planning"]);
export type ThreadModeSetting = z.infer<typeof threadModeSettingSchema>;
