/** What a worker of the application's own agent is at. */
export type WorkstreamStatus =
  | "running"
  | "verifying"
  | "stopping"
  | "awaiting_input"
  | "ready_for_review"
  | "needs_attention"
  | "accepted"
  | "dismissed";

/** Where the work stands that a forum topic is about. */
export type ForumWorkStatus =
  "needs_you" | "in_progress" | "ready_for_review" | "needs_attention" | "backlog" | "closed";

export type ForumWork = {
  /** The topic is closed. */
  closed: boolean;
  needsYou: boolean;
  /** The application's own agent is at work in the topic. */
  leadWorking: boolean;
  /** A specialist works there, or is about to. */
  specialistWorking: boolean;
  workstreams: readonly { status: WorkstreamStatus }[];
};

export function forumWorkStatus(work: ForumWork): ForumWorkStatus {
  const has = (...wanted: WorkstreamStatus[]) => work.workstreams.some(({ status }) => wanted.includes(status));
  if (work.needsYou) return "needs_you";
  if (has("awaiting_input")) return "needs_attention";
  if (work.leadWorking || work.specialistWorking || has("running", "verifying", "stopping")) return "in_progress";
  if (has("needs_attention")) return "needs_attention";
  if (has("ready_for_review")) return "ready_for_review";
  return work.closed ? "closed" : "backlog";
}

const NEXT_STEPS: Record<ForumWorkStatus, string> = {
  needs_you: "Answer the request below so work can continue.",
  in_progress: "Work is underway. You can add context or redirect Tarn.",
  ready_for_review: "Inspect the result and evidence, then accept it or request changes.",
  needs_attention: "Inspect the unfinished checks or blocked work before continuing.",
  backlog: "Set the next goal, ask a question, or add context.",
  closed: "This discussion is closed. Reopen it to continue the conversation.",
};

export function forumWorkNextStep(status: ForumWorkStatus): string {
  return NEXT_STEPS[status];
}
