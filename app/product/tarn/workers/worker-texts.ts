/*
 * Puts into short texts how a staged worker stands and what it was commissioned to reach at what
 * cost.
 */
import { attentionDetail } from "../../shell/base/status/attention.ts";
import { amountText } from "../autonomy/amount-text.ts";
import { type StagedWorker, workerStages } from "./worker-stages.ts";

/** How a worker stands, in a few words. */
export function standingText({ attention, reviewState, stage, work }: StagedWorker): string {
  const { label } = workerStages[stage];
  const asks = stage === "waiting" && attentionDetail(attention);
  if (asks) return `${label} · ${asks}`;
  if (stage === "review" && work?.status === "needs_attention") return "Ended early";
  if (stage !== "done") return label;
  if (reviewState === "resolved") return "Accepted";
  // A done thread with any other review state reads as stopped, even one that is still open.
  return reviewState === "dismissed" ? "Dismissed" : "Stopped";
}

/** "2 of 3 criteria met · up to $10.00" */
export function contractText({ work }: StagedWorker): string {
  if (!work) return "";
  const { budgetUsd, criteria } = work;
  const met = criteria.filter(({ status }) => status === "proven").length;
  // Parts that do not apply are false and drop out, so the dot stands only between two texts. A
  // budget of 0 is still shown.
  return [
    criteria.length > 0 && `${met} of ${criteria.length} criteria met`,
    budgetUsd !== null && `up to ${amountText(budgetUsd)}`,
  ]
    .filter(Boolean)
    .join(" · ");
}
