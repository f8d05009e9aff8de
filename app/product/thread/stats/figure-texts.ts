export const UNKNOWN = "—";

const grouped = new Intl.NumberFormat();
export const numberText = (value: number): string => grouped.format(value);

/** An amount in dollars: "$0.38", and nothing that was spent reads as nothing. */
export function costText(cost: number | null): string {
  if (cost === null) return UNKNOWN;
  return cost > 0 && cost < 0.005 ? "<$0.01" : `$${cost.toFixed(2)}`;
}

/** "1 commit", "2 commits". */
export const counted = (count: number, noun: string): string => `${numberText(count)} ${noun}${count === 1 ? "" : "s"}`;
