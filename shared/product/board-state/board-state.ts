/*
 * Turns the facts known of a thread into one board state with a reason and, for many states, a
 * next step. deriveBoardStateDetails is a ladder of early returns: what waits for the person,
 * failed runs and closed pull requests, running or queued work, then what deriveDeliveryState says
 * of the code, and at last plan, research or conversation. The fixed answers are built once when
 * the module loads and handed out by reference, so callers must not change them.
 */
import type { AttentionNeed, RunMode } from "../conversation.ts";
import { type BoardRepository, deriveDeliveryState } from "./delivery-state.ts";
import { type BoardDerivation, derived } from "./derived.ts";

export type BoardStateInput = {
  /** What the latest run waits for from the person. */
  attention?: { kind: "question" | "permission" | "plan" | "response"; need?: AttentionNeed } | null;
  /**
   * Counts only while attention is not a "response"; for a response, attention.need decides, and a
   * missing one becomes "reply".
   */
  responseAttentionNeed?: AttentionNeed | null;
  /** What the answer asks of the person, in its own words. */
  responseAttentionSummary?: string | null | undefined;
  latestStatus?: "queued" | "preparing" | "streaming" | "done" | "error" | "cancelled" | null;
  repos?: readonly BoardRepository[];
  /** The thread's copy holds changes that no commit has. */
  isUncommitted?: boolean | undefined;
  /** It holds changes that the person's folder, which has no repository, does not have. */
  isUnapplied?: boolean | undefined;
  hasActiveRun?: boolean;
  /** False while only what follows an answer is still at work. */
  hasActiveTopLevelRun?: boolean;
  latestMode?: RunMode | null;
  /**
   * Goes before latestMode when research is told from conversation. The reason for a working
   * thread comes from latestMode alone.
   */
  latestClassifiedMode?: RunMode | null;
  hasUnbuiltPlan?: boolean;
  latestUnbuiltPlanAt?: Date | null;
  latestCodeActivityAt?: Date | null;
  latestUnbuiltPlanStatus?: "awaiting_approval" | "approved" | "draft" | null;
};

const ASKS_QUESTION = derived(
  "waiting-on-you",
  "Needs you because Tarn asked a question.",
  "Open the thread and answer the question.",
);
const ASKS_PERMISSION = derived(
  "waiting-on-you",
  "Needs you because Tarn needs your approval to continue.",
  "Open the thread and approve or deny the request.",
);

/**
 * The texts for a response without a summary. The Record type makes a new AttentionNeed fail to
 * compile until it has an entry here.
 */
const needs: Record<AttentionNeed, BoardDerivation> = {
  action: derived(
    "waiting-on-you",
    "Needs you because Tarn’s latest response says you need to take an action.",
    "Open the thread and do the step it describes.",
  ),
  review: derived(
    "waiting-on-you",
    "Needs you because Tarn could not confirm its latest result.",
    "Open the thread and check the result.",
  ),
  reply: derived(
    "waiting-on-you",
    "Needs you because Tarn’s latest response asks for your reply.",
    "Open the thread and reply.",
  ),
};

const FAILED = derived(
  "problematic",
  "Stuck because the latest run failed.",
  "Open the thread to review the error and retry or give new instructions.",
);
const CANCELLED = derived(
  "problematic",
  "Stuck because the latest run was cancelled.",
  "Open the thread and restart the work if it is still needed.",
);

const BEHIND_ANOTHER = derived(
  "working",
  "Working because Tarn is handling an earlier request, with a newer follow-up queued behind it.",
  "No action is needed; the follow-up will start after the active run finishes.",
);
/**
 * Serves two cases: an active run with no top-level run left, and a latest status of "streaming"
 * without any active run.
 */
const FINISHING = derived(
  "working",
  "Working because automated finishing steps are still running.",
  "No action is needed while they finish.",
);
const QUEUED = derived(
  "queued",
  "Queued because the latest request is waiting to start.",
  "No action is needed; Tarn will start it automatically.",
);

const modes: Record<RunMode, string> = {
  implementing: "Working because an implementation run is active.",
  planning: "Working because Tarn is actively drafting or revising a plan.",
  research: "Working because Tarn is actively researching.",
  asking: "Working because Tarn is actively preparing a response.",
};

const UNCOMMITTED = derived(
  "uncommitted",
  "Not committed because this thread’s copy holds changes that are in no commit yet.",
  "Open the thread to commit them, or to see what refused them.",
);
const UNAPPLIED = derived(
  "unapplied",
  "Not applied because this thread’s copy holds changes that are not in your folder yet.",
  "Open the thread to look at them and apply them to your folder.",
);
const RESEARCH = derived(
  "research",
  "Research because the latest completed work was a read-only investigation with no code changes.",
  "Open the thread to review the findings.",
);
const CONVERSATION = derived(
  "conversation",
  "Conversation because this thread contains discussion only—there is no plan or code work in flight.",
);

/** Where a thread stands on the board, and why: the first thing that holds decides. */
export function deriveBoardStateDetails(facts: BoardStateInput): BoardDerivation {
  // hasActiveTopLevelRun follows hasActiveRun when left out, so a caller that gives only
  // hasActiveRun as true gets the reason for its mode and not the finishing text.
  const { attention, latestStatus, repos = [], hasActiveRun = false, hasActiveTopLevelRun = hasActiveRun } = facts;
  if (attention?.kind === "question") return ASKS_QUESTION;
  if (attention?.kind === "permission") return ASKS_PERMISSION;
  // Attention of kind "plan" does not stop the ladder by itself; it matters again only in
  // planningDerivation.
  const need = attention?.kind === "response" ? (attention.need ?? "reply") : facts.responseAttentionNeed;
  const summary = facts.responseAttentionSummary?.trim();
  // A blank summary trims to an empty string and gives way to the fixed text. " Pick one " becomes
  // "Waiting on you: Pick one", with no next step. A summary without a need has no effect.
  if (need) return summary ? derived("waiting-on-you", `Waiting on you: ${summary}`) : needs[need];
  // Stands before the check for closed pull requests, so a thread with both reports the failed
  // run. While another run is active the error is passed over, and the thread can still show as
  // working.
  if (latestStatus === "error" && !hasActiveRun) return FAILED;

  // Asked before the active run, so one closed pull request makes the thread "problematic" even
  // while a run works on it. It also means that deriveDeliveryState, which has no case of its own
  // for closed ones, is not called with them from here.
  const closed = repos.filter(({ prStatus }) => prStatus === "closed");
  if (closed.length > 0) return closedDerivation(closed.length);
  if (hasActiveRun) {
    // The latest run is still queued while some run is active, so the active one is the earlier
    // request. A queue with nothing running reaches QUEUED further down.
    if (latestStatus === "queued") return BEHIND_ANOTHER;
    if (!hasActiveTopLevelRun) return FINISHING;
    const reason = facts.latestMode ? modes[facts.latestMode] : "Working because a run is active.";
    return derived("working", reason, "No action is needed while it runs.");
  }
  if (latestStatus === "streaming") return FINISHING;
  if (latestStatus === "queued") return QUEUED;

  const delivered = deriveDeliveryState(repos);
  // Nothing is called done or committed while a part of it is not. Of work that waits elsewhere too, that is told.
  const isSettled = !delivered || delivered.state === "done" || delivered.state === "committed-no-pr";
  // An open pull request, or a merge with later commits, outranks changes that are not committed.
  // With commitCount 1 and no pull request, isUncommitted turns "committed-no-pr" into
  // "uncommitted"; with prStatus "open" the answer stays "pr-open".
  if (facts.isUncommitted && isSettled) return UNCOMMITTED;
  if (facts.isUnapplied && isSettled) return UNAPPLIED;
  if (!delivered) {
    // The person stopped it. That says nothing of work that is there.
    if (latestStatus === "cancelled") return CANCELLED;
    // Without written code there is nothing for the plan to be older than, so its dates are not
    // looked at.
    if (facts.hasUnbuiltPlan) return planningDerivation(facts);
    return (facts.latestClassifiedMode ?? facts.latestMode) === "research" ? RESEARCH : CONVERSATION;
  }
  const { latestUnbuiltPlanAt: planned, latestCodeActivityAt: coded } = facts;
  // Over written code a plan wins only when it is strictly newer. Planned at 2 and coded at 1
  // gives "planning"; equal times, or a missing one, leave the delivery state standing.
  return facts.hasUnbuiltPlan && planned && coded && planned > coded ? planningDerivation(facts) : delivered;
}

function closedDerivation(count: number): BoardDerivation {
  return derived(
    "problematic",
    count === 1
      ? "Stuck because a pull request was closed without merging."
      : "Stuck because pull requests in multiple repositories were closed without merging.",
    "Open the thread to decide whether to reopen the pull request or make a new one.",
  );
}

function planningDerivation({ attention, latestUnbuiltPlanStatus: status }: BoardStateInput): BoardDerivation {
  // Either sign is enough, so attention of kind "plan" wins over a status of "approved" or
  // "draft". A missing status without it ends at the general text below.
  if (attention?.kind === "plan" || status === "awaiting_approval") {
    return derived(
      "planning",
      "Planning because a plan is ready for your review.",
      "Review the plan, then approve it or request changes.",
    );
  }
  if (status === "approved") {
    return derived(
      "planning",
      "Planning because the plan is approved but has not been built yet.",
      "Start the build when you are ready to implement it.",
    );
  }
  if (status === "draft") {
    return derived(
      "planning",
      "Planning because this thread has a draft plan that is not ready to build yet.",
      "Open the plan to finish or review it.",
    );
  }
  return derived(
    "planning",
    "Planning because this thread has a plan that has not been built yet.",
    "Open the plan to review it or start the build.",
  );
}
