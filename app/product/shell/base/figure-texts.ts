export const UNKNOWN = "—";

const grouped = new Intl.NumberFormat();
export const numberText = (value: number): string => grouped.format(value);

/** An amount in dollars: "$0.38". */
export const costText = (cost: number | null): string => (cost === null ? UNKNOWN : `$${cost.toFixed(2)}`);

/** "1 commit", "2 commits". */
export const counted = (count: number, noun: string): string => `${numberText(count)} ${noun}${count === 1 ? "" : "s"}`;
