/** What runs are for. Each kind answers all of `RUN_RULES`, so that a new one can't forget a rule. */
export type RunKind = keyof typeof RUN_RULES;

export type RunRules = {
  /** Whose words its prompt is. Only the person's come back to their composer, and count as their direction. */
  words: "person" | "tarnwick";
  /**
   * In a thread that is set to answer or to plan only: it has a mode of its own, it stays away, or it goes on as always,
   * since somebody waits for just this.
   */
  inAskOrPlan: "own mode" | "held" | "writes";
  /** While Docker or the model isn't ready, or the budget is spent: it waits for that, or it ends and says so. */
  notReady: "waits" | "ends";
  /**
   * When the application ended first: it goes on waiting if it had not begun, it is begun anew even if it had, or the
   * person is told and decides.
   */
  cutOff: "waits" | "again" | "told";
  /**
   * By the thread's later runs: prompt and answer are told again, or only what it found, or a search finds them, or
   * nothing, since what came of it stands elsewhere.
   */
  recalled: "whole" | "result" | "by search" | "not";
};

export const RUN_RULES = {
  /** What the person asks a thread for. */
  prompt: { words: "person", inAskOrPlan: "own mode", notReady: "ends", cutOff: "told", recalled: "whole" },
  /** The next turn toward a thread's goal. */
  "goal-turn": { words: "tarnwick", inAskOrPlan: "held", notReady: "waits", cutOff: "again", recalled: "whole" },
  /** Proves one criterion of a goal. */
  "goal-check": { words: "tarnwick", inAskOrPlan: "own mode", notReady: "ends", cutOff: "told", recalled: "not" },
  /** A review, and each of its reviewers. */
  review: { words: "tarnwick", inAskOrPlan: "own mode", notReady: "ends", cutOff: "told", recalled: "result" },
  /** Repairs what a review found. */
  "review-fix": { words: "tarnwick", inAskOrPlan: "held", notReady: "waits", cutOff: "waits", recalled: "whole" },
  /** What the person asks beside a thread's work. */
  "side-question": {
    words: "person",
    inAskOrPlan: "own mode",
    notReady: "ends",
    cutOff: "told",
    recalled: "by search",
  },
  /** A model's answer to a comment that mentions it. */
  "comment-answer": {
    words: "tarnwick",
    inAskOrPlan: "own mode",
    notReady: "ends",
    cutOff: "told",
    recalled: "by search",
  },
  /** Writes the message of a commit. */
  "commit-message": { words: "tarnwick", inAskOrPlan: "own mode", notReady: "ends", cutOff: "told", recalled: "not" },
  /** Repairs what a commit hook refused, or resolves the conflicts of a merge. */
  delivery: { words: "tarnwick", inAskOrPlan: "writes", notReady: "ends", cutOff: "waits", recalled: "whole" },
  /** A thread that wakes up, or does what it was scheduled for. */
  wakeup: { words: "tarnwick", inAskOrPlan: "own mode", notReady: "waits", cutOff: "again", recalled: "whole" },
  /** Answers what happened to a pull request. */
  "github-answer": { words: "tarnwick", inAskOrPlan: "writes", notReady: "waits", cutOff: "again", recalled: "whole" },
  /** Revises a page as its reader asked. */
  "page-revision": { words: "tarnwick", inAskOrPlan: "own mode", notReady: "ends", cutOff: "waits", recalled: "whole" },
  /** A specialist's turn in the forum, which the forum begins anew. */
  specialist: { words: "tarnwick", inAskOrPlan: "own mode", notReady: "ends", cutOff: "told", recalled: "whole" },
  /** Tarn's turn in its conversation, which that begins anew. */
  tarn: { words: "tarnwick", inAskOrPlan: "own mode", notReady: "ends", cutOff: "told", recalled: "whole" },
  /** What Tarn asks a thread of its own for. There it speaks for the person. */
  "tarn-work": { words: "person", inAskOrPlan: "own mode", notReady: "ends", cutOff: "told", recalled: "whole" },
  /** What a run has another agent do for it, and which ends with that run. */
  "sub-agent": { words: "tarnwick", inAskOrPlan: "own mode", notReady: "ends", cutOff: "told", recalled: "not" },
} as const satisfies Record<string, RunRules>;

/**
 * Why a run ended. Also a run that has failed by itself can be repeated; one that the application's end has cut off did
 * nothing wrong.
 */
export type EndCause =
  | "done"
  | "failed"
  /** By the person, or by who had asked for it. */
  | "stopped"
  /** The application was quit. */
  | "quit"
  /** The machine, or all of the application, died. */
  | "lost"
  /** As "quit", but left to the person: in a backup's copy of the data, or under a version that began nothing anew. */
  | "backup";

/** Nothing was wrong with a run that the application itself has ended. */
export const CUT_OFF_CAUSES: ReadonlySet<EndCause | null> = new Set<EndCause>(["quit", "lost", "backup"]);
