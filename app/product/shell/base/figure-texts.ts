/**
 * Formats figures for display: grouped numbers, dollar costs, counted nouns and sizes. The dash
 * stands in where a cost is null.
 */
export const UNKNOWN = "—";

const grouped = new Intl.NumberFormat();
export const numberText = (value: number): string => grouped.format(value);

/** An amount in dollars: "$0.38", or "at least $0.38". */
export const costText = (cost: number | null, isAtLeast = false): string =>
  cost === null ? UNKNOWN : `${isAtLeast ? "at least " : ""}$${cost.toFixed(2)}`;

/** "1 commit", "2 commits", "3 matches". */
export const counted = (count: number, noun: string): string =>
  `${numberText(count)} ${noun}${count === 1 ? "" : /(?:s|ch|sh|x|z)$/.test(noun) ? "es" : "s"}`;

/** "512 bytes", "1.5 KB", "12 MB". */
export function sizeText(bytes: number): string {
  const units = ["bytes", "KB", "MB", "GB"];
  let size = bytes;
  let unit = 0;
  // 1536 is divided once and shows as "1.5 KB". The loop stops at the last unit, so 2048 GB stays
  // "2048 GB".
  while (size >= 1_024 && unit < units.length - 1) {
    size /= 1_024;
    unit++;
  }
  return `${unit === 0 ? size : size.toFixed(size < 10 ? 1 : 0)} ${units[unit]}`;
}
