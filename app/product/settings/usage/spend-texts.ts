import type { SpendTotals } from "#ipc/usage.ts";
import { costText, counted } from "../../shell/base/figure-texts.ts";

const MOST = 1_000_000;

/** The budget that an input holds: null for none, undefined for what is no budget. */
export function readBudget(text: string): number | null | undefined {
  const trimmed = text.trim();
  if (trimmed === "") return null;
  const amount = /^\d*\.?\d*$/.test(trimmed) ? Number(trimmed) : Number.NaN;
  return amount >= 0 && amount <= MOST ? amount : undefined;
}

/** What a period cost, and what was used beside that. */
export function spentText({ apiUsd, localCalls, subscriptionCalls, unknownApiCosts }: SpendTotals): string {
  return [
    `${costText(apiUsd, unknownApiCosts > 0)} with API keys`,
    unknownApiCosts > 0 && `${counted(unknownApiCosts, "call")} not known in full`,
    subscriptionCalls > 0 && `${counted(subscriptionCalls, "call")} on subscriptions`,
    localCalls > 0 && `${counted(localCalls, "call")} to local models`,
  ]
    .filter(Boolean)
    .join(" · ");
}
