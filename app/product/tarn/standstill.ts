import type { TarnContext } from "#ipc/tarn.ts";
import type { TarnAutonomyView } from "#ipc/tarn-autonomy.ts";
import type { Tone } from "#kit/tones.ts";
import { shownTitle } from "#shared/product/thread-title.ts";
import type { StagedWorker } from "./workers/worker-stages.ts";

/** What the person can do so that Tarn goes on. */
export type WayOn = "allowance" | "review-now" | "try-again" | "models" | "threads" | { answer: string };
export type Standstill = { tone: Tone; text: string; detail?: string | null; ways: readonly WayOn[] };

type Standing = {
  context: TarnContext;
  view: TarnAutonomyView;
  /** Those whom the scope's own conversation commissioned. */
  workers: readonly StagedWorker[];
};

/** Why Tarn does not go on by itself, most pressing first, or null when nothing holds it up. */
export function standstillOf({ context, view: { settings, status }, workers }: Standing): Standstill | null {
  if (settings.state === "paused")
    return {
      tone: "attention",
      text: "Tarn is paused. What you write waits until you resume it.",
      detail: workers.some(({ stage }) => stage === "working") ? "Threads that are at work go on." : null,
      ways: [],
    };
  if (!context.working) {
    const { lastError } = context;
    const { blockedReason } = status;
    // The reason alone may only say that it failed too often, and not at what.
    if (lastError) return { tone: "danger", text: lastError, detail: blockedReason, ways: ["models", "try-again"] };
    if (blockedReason)
      return {
        tone: "attention",
        text: blockedReason,
        detail: status.spend24h.unknownCosts > 0 ? PRICES_COME : null,
        ways: isSpent({ settings, status }) ? ["allowance", "review-now"] : ["review-now"],
      };
  }
  const [asking, ...others] = workers.filter(({ stage }) => stage === "waiting");
  if (asking)
    return {
      tone: "attention",
      text:
        others.length > 0
          ? `${others.length + 1} threads wait for your answer.`
          : `“${shownTitle(asking)}” waits for your answer.`,
      ways: [others.length > 0 ? "threads" : { answer: asking.id }],
    };
  const toReview = workers.filter(({ isReviewable }) => isReviewable).length;
  if (status.inFlight < settings.maxInFlight || toReview === 0) return null;
  return {
    tone: "review",
    text: `Tarn can start no further thread: ${placesText({ open: status.inFlight, toReview })}.`,
    ways: ["threads"],
  };
}

const PRICES_COME = "Tarnwick looks for new prices every hour. “Review now” does not wait for them.";

/** Less does not pay for a review. */
const LEAST_REMAINING_USD = 0.1;

const isSpent = ({ settings, status: { spend24h } }: TarnAutonomyView): boolean =>
  spend24h.ownUsd >= settings.dailySpendCapUsd || spend24h.remainingUsd < LEAST_REMAINING_USD;

/** "4 open, 2 of them wait for your review" */
export function placesText({ open, toReview }: { open: number; toReview: number }): string {
  if (toReview === 0) return `${open} open`;
  if (toReview >= open)
    return open === 1 ? "1 open, and it waits for your review" : `${open} open, all wait for your review`;
  return `${open} open, ${toReview} of them ${toReview === 1 ? "waits" : "wait"} for your review`;
}
