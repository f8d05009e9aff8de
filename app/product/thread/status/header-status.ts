import type { IconName } from "#kit/icons.ts";
import type { Tone } from "#kit/tones.ts";
import type { TranscriptStatus } from "#shared/events/transcript-state.ts";
import { deriveBoardStateDetails } from "#shared/product/board-state/board-state.ts";
import type { BoardDerivation } from "#shared/product/board-state/derived.ts";
import type { AttentionNeed } from "#shared/product/conversation.ts";
import type { ThreadBoardState } from "#shared/product/thread-vocabulary.ts";
import { attentionStyle } from "../../shell/base/status/attention.ts";
import { boardStateStyle } from "../../shell/base/status/board-state-style.ts";

/** What the person can do about a status without leaving the page. */
export type HeaderAction = "answer-question" | "reply" | "show-answer" | "show-error" | "open-pr" | "review-changes";

/** What a thread is doing, in a word; and on demand why, and what comes next. */
export type HeaderStatus = {
  label: string;
  icon: IconName;
  tone: Tone;
  working: boolean;
  reason: string;
  nextStep: string | null;
  action: HeaderAction | null;
};

export type HeaderFacts = {
  /** Of the latest run, the ways to say that it has not begun included. */
  runStatus: TranscriptStatus | "queued" | "preparing" | null;
  /** What the list of threads says of this one, as long as nothing newer is known. */
  board: BoardDerivation | null;
  cancelling: boolean;
  /** How many background agents the run waits for. */
  waitingOnAgents: number;
  /** The answer is there, and what follows it works. */
  finishing: boolean;
  leadReadsNow: boolean;
  working: boolean;
  responseAttentionNeed: AttentionNeed | null;
  queued: boolean;
};

const needActions: Record<AttentionNeed, HeaderAction> = {
  reply: "reply",
  action: "reply",
  review: "show-answer",
};

const stateActions: Partial<Record<ThreadBoardState, HeaderAction>> = {
  problematic: "show-error",
  "pr-open": "open-pr",
  "pr-needs-update": "open-pr",
  uncommitted: "review-changes",
  unapplied: "review-changes",
  "committed-no-pr": "review-changes",
};

function statusOf({ state, explanation }: BoardDerivation, given: Partial<HeaderStatus> = {}): HeaderStatus {
  const { label, icon, tone } = boardStateStyle(state);
  const nextStep = explanation.nextStep && stepHere(explanation.nextStep);
  return { label, icon, tone, working: false, action: stateActions[state] ?? null, ...explanation, nextStep, ...given };
}

/** The lists tell the person to open the thread first, in which they are already. */
const stepHere = (step: string) =>
  step.replace(/^Open the thread (?:and|to) (.)/, (_, first: string) => first.toUpperCase());

const SPINNER: IconName = "i-ph-circle-notch";

/** The status in the thread's header, or null when there is nothing to say: the first thing that holds decides. */
export function headerStatus(facts: HeaderFacts): HeaderStatus | null {
  const { runStatus, board, waitingOnAgents, finishing, working } = facts;
  const isStreaming = runStatus === "streaming" || runStatus === "preparing";
  if (facts.cancelling) {
    return {
      label: "Cancelling",
      icon: SPINNER,
      tone: "active",
      working: true,
      reason: "Cancelling because you asked Tarn to stop the current run.",
      nextStep: null,
      action: null,
    };
  }
  if (runStatus === "awaiting-question") {
    const asked = deriveBoardStateDetails({ attention: { kind: "question" } });
    return statusOf(asked, { label: "Needs answer", action: "answer-question" });
  }
  if (runStatus === "awaiting-permission") {
    return statusOf(deriveBoardStateDetails({ attention: { kind: "permission" } }), { label: "Needs approval" });
  }
  if (waitingOnAgents > 0 && isStreaming && !finishing) {
    return {
      label: "Waiting on agents",
      icon: "i-ph-hourglass",
      tone: "active",
      working: false,
      reason: waitingReason(waitingOnAgents, facts.leadReadsNow),
      nextStep: null,
      action: null,
    };
  }
  if (working || isStreaming || board?.state === "working") {
    const explanation =
      board?.state === "working"
        ? board
        : deriveBoardStateDetails({ latestStatus: "streaming", hasActiveRun: true, hasActiveTopLevelRun: !finishing });
    return statusOf(explanation, { working: true });
  }
  const need = facts.responseAttentionNeed;
  if (need) {
    const { badge: label, icon } = attentionStyle(need);
    const explanation =
      board?.state === "waiting-on-you" ? board : deriveBoardStateDetails({ attention: { kind: "response", need } });
    return statusOf(explanation, { label, icon, action: needActions[need] });
  }
  if (board) return statusOf(board);
  const latestStatus = facts.queued ? "queued" : runStatus;
  if (latestStatus !== "queued" && latestStatus !== "error" && latestStatus !== "cancelled") return null;
  return statusOf(deriveBoardStateDetails({ latestStatus }));
}

function waitingReason(count: number, leadReadsNow: boolean): string {
  const agents = count === 1 ? "1 background agent is" : `${count} background agents are`;
  const sooner = leadReadsNow ? " or when you send a message" : "";
  return `The answer is written. ${agents} still working; the lead picks up again when one reports${sooner}.`;
}
