/*
 * Turns the known date ranges into labelled choices for a control, and one range into the words
 * that follow a count.
 */
import type { Choice } from "#kit/choice.ts";
import { DATE_RANGES } from "../shell/services/threads/date-ranges.ts";

const labels: Readonly<Record<string, string>> = {
  today: "Today",
  yesterday: "Yesterday",
  week: "Last 7 days",
  "14d": "Last 2 weeks",
  "30d": "Last 30 days",
  "90d": "Last 90 days",
  "older-than-30d": "Older than 30 days",
  "older-than-90d": "Older than 90 days",
  all: "All time",
};

export const dateRangeChoices: readonly Choice<string>[] = DATE_RANGES.map((value) => ({
  value,
  label: labels[value] ?? value,
}));

/** The range inside a sentence: "16 in the last 2 weeks". */
export function withinRange(range: string): string {
  // The own-key check keeps an inherited name such as "toString" from passing for a label; an
  // unknown range adds no words.
  if (range === "all" || !Object.hasOwn(labels, range)) return "";
  const label = labels[range]!.toLowerCase();
  return label.startsWith("last") ? `in the ${label}` : label;
}
