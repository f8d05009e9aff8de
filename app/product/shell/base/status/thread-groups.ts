import type { ThreadSummary } from "../thread-summary.ts";

const DAY = 86_400_000;

const labels = ["Needs you", "Pinned", "Today", "Yesterday", "Last week", "Last month", "Older"] as const;
type Label = (typeof labels)[number];

export type ThreadGroup = { label: Label; threads: ThreadSummary[] };

/** The threads under what they have in common. First comes what waits for the person, then what they pinned, unless `pins` is false. */
export function groupThreads(threads: readonly ThreadSummary[], now: Date, { pins = true } = {}): ThreadGroup[] {
  const groups = Map.groupBy(threads, (thread) => groupOf(thread, now, pins));
  return labels.flatMap((label) => {
    const members = groups.get(label);
    return members ? [{ label, threads: members }] : [];
  });
}

function groupOf({ boardState, isPinned, updatedAt }: ThreadSummary, now: Date, pins: boolean): Label {
  if (boardState === "waiting-on-you") return "Needs you";
  return pins && isPinned ? "Pinned" : dayLabel(updatedAt, now);
}

/** The day of a date, told from now; the further back, the more days stand together. */
export function dayLabel(
  date: Date,
  now: Date,
): Extract<Label, "Today" | "Yesterday" | "Last week" | "Last month" | "Older"> {
  // Rounded, since a day on which clocks change has 23 or 25 hours.
  const days = Math.round((startOfDay(now) - startOfDay(date)) / DAY);
  if (days <= 0) return "Today";
  if (days === 1) return "Yesterday";
  if (days <= 7) return "Last week";
  return days <= 30 ? "Last month" : "Older";
}

function startOfDay(date: Date): number {
  return new Date(date.getFullYear(), date.getMonth(), date.getDate()).getTime();
}
