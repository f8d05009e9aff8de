/*
 * Puts a goal's stored state into words for the person. The tables for states, standstills and
 * kinds of check are typed by their unions, so a new member there fails the type check until it
 * has a text here. A stop reason is a plain string without that guard, so it is matched in three
 * steps: as an exact key, then by pattern, and at last handed back unchanged. `thread-goal.ts`
 * draws on `isGoalOver` to tell whether a goal is still live, and on `plainWords` for its toasts
 * and composer errors.
 */
import type { GoalStandstill, GoalView } from "#ipc/goals.ts";
import type { Tone } from "#kit/tones.ts";
import type { GoalCheckKind } from "#shared/goals/criteria.ts";

type GoalState = GoalView["state"];

export const CHECK_KIND_LABELS: Readonly<Record<GoalCheckKind, string>> = {
  test: "Tests",
  command: "Command",
  http: "HTTP check",
  browser: "Browser check",
  data: "Data check",
  artifact: "File check",
  human: "Human review",
};

/** How a goal stands: in a word, with its tone, and as a sentence where the word does not say it all. */
export const goalStates: Readonly<Record<GoalState, { label: string; tone: Tone; sentence: string | null }>> = {
  pursuing: {
    label: "Pursuing",
    tone: "active",
    sentence: "Work goes on by itself.",
  },
  achieved: { label: "Achieved", tone: "success", sentence: "Every criterion was proven." },
  unmet: { label: "Not met", tone: "neutral", sentence: null },
  paused: { label: "Paused", tone: "attention", sentence: "This goal is paused." },
  budget_limited: { label: "Limit reached", tone: "attention", sentence: "This goal reached one of its limits." },
};

/** Why nothing works on a goal that is pursued, and what takes it up again. */
export const standstillTexts: Readonly<Record<GoalStandstill, string>> = {
  asks: "The agent waits for your answer.",
  waits: "The agent waits, and goes on by itself when it wakes up.",
  not_ready: "The next turn waits for what it needs, and begins by itself once that is there.",
  failed: "The last turn failed. Resume the goal to go on, or send a prompt.",
  stopped: "The last turn was stopped. Resume the goal to go on, or send a prompt.",
  no_criteria:
    "The agent ended its turn before you had agreed on criteria. Resume the goal to go on, or say in a prompt when it is met.",
  other: "Nothing works on this goal now. Resume it to go on, or send a prompt.",
};

/** Whether nothing more becomes of a goal, although it is shown until the person dismisses it. */
export const isGoalOver = ({ state }: Pick<GoalView, "state">): boolean => state === "achieved" || state === "unmet";

/**
 * A key must equal the whole reason, letter case and spaces included. Since any string is allowed
 * as a key, the type check does not notice when a reason is reworded where it is written: the text
 * here is then passed over and the raw reason shows. A bare `lead_stopped` is answered here, while
 * one with a note after a colon is left to the patterns.
 */
const reasons: Readonly<Record<string, string>> = {
  user_paused: "Automatic continuation is paused. Current work may still finish.",
  user_cleared: "You ended this goal. Its criteria and evidence are kept here.",
  user_stopped: "Someone stopped this work from its forum topic. Its criteria and evidence are kept here.",
  lead_stopped: "The project lead stopped this work.",
  lead_dismissed: "The project lead dismissed this work before the goal was met.",
  "initiative recheck requested": "Paused while its initiative rechecks this work.",
  "recheck could not resume the goal":
    "Its initiative rechecked this work but could not resume the goal. Resume it to continue.",
  "all criteria proven": "Every criterion was proven.",
  "all criteria accepted": "Every criterion was proven or accepted after review.",
  research_accepted: "Someone reviewed this report and accepted it.",
  "awaiting human acceptance": "Waiting for you to review the criteria only a person can check.",
  "needs approval: run context missing": "Paused: the goal loop lost its run context. Resume it to continue.",
  "needs approval: no attributable author":
    "Paused: no one can be credited with the next run. Send a prompt yourself, then resume.",
  "needs approval: no implement authority":
    "Paused: the goal loop may not make changes here. Grant Implement, then resume.",
  "needs approval: thread pinned to asking": "Paused: the thread is pinned to Ask mode. Unpin it, then resume.",
  "needs approval: thread pinned to planning": "Paused: the thread is pinned to Plan mode. Unpin it, then resume.",
};

/**
 * The first pattern that matches wins. Its groups are handed to the function by position, so the
 * groups and the parameters must change together: `turn cap reached (20/20)` gives `used` "20" and
 * `max` "20". Amounts stay strings, which keeps "$4.10" from turning into "$4.1". The `s` flag
 * lets a note or an explanation run over several lines.
 */
const patterns: readonly [RegExp, (...parts: string[]) => string][] = [
  [/^lead_stopped:\s*(.*)$/s, (note) => `The project lead stopped this work: ${note!.trim()}`],
  [
    /^turn cap reached \((\d+)\/(\d+)\)$/,
    (used, max) => `Stopped at the turn limit (${used} of ${max} turns). Adjust limits to continue.`,
  ],
  [
    /^budget reached \(\$([\d.]+) of \$([\d.]+)\)$/,
    (spent, budget) => `Stopped at the spending limit ($${spent} of $${budget}). Adjust limits to continue.`,
  ],
  [/^could not be checked: (.*)$/s, (why) => `Paused, since no criterion could be checked: ${why}`],
  [/^no progress in (\d+) consecutive turns$/, (turns) => `Paused after ${turns} turns without progress.`],
];

/** Why a goal stopped, as the person reads it. A reason that nobody foresaw is told as it stands. */
export function stopReasonText(reason: string | null): string | null {
  // An empty reason counts as none, just as null does.
  if (!reason) return null;
  // A plain index would also find what objects inherit: for the reason "toString" it would give
  // back a function instead of a text.
  if (Object.hasOwn(reasons, reason)) return reasons[reason]!;
  for (const [pattern, text] of patterns) {
    // These patterns carry no `g` flag, so `exec` starts at the beginning each time. With it, the
    // shared expressions would remember a position from one call to the next.
    const match = pattern.exec(reason);
    // The first entry of a match is the whole text; only the groups after it are the function's
    // arguments.
    if (match) return text(...match.slice(1));
  }
  return reason;
}

/** What the controller says of a goal, without the marks that its commands have there. */
export const plainWords = (message: string): string => message.replaceAll("`", "");
