const DAY = 86_400_000;

/** Reach back from now, by their length in days. */
const recent = new Map([
  ["14d", 14],
  ["30d", 30],
  ["90d", 90],
]);
/** Hold what is older than that. */
const old = new Map([
  ["older-than-30d", 30],
  ["older-than-90d", 90],
]);

/** The ranges that a list of threads can be narrowed to, in the order in which they are offered. */
export const DATE_RANGES = ["today", "yesterday", "week", ...recent.keys(), ...old.keys(), "all"];

export type RangeOptions = {
  now?: Date | undefined;
  /** An IANA name; the system's own zone when absent. */
  timeZone?: string | undefined;
};

/** Whether a date lies in the range. A range that is not known holds every date. */
export function matchesDateRange(date: Date, range: string, options: RangeOptions = {}): boolean {
  return dateRangeTest(range, options)(date);
}

/** The test of a range, made once for many dates. */
export function dateRangeTest(range: string, { now = new Date(), timeZone }: RangeOptions): (date: Date) => boolean {
  const from = (start: number) => (date: Date) => date.getTime() >= start;
  const before = (end: number) => (date: Date) => date.getTime() < end;

  if (range === "today") return from(startOfDay(now, timeZone));
  if (range === "week") return from(startOfDay(now, timeZone, -6));
  if (range === "yesterday") {
    const [start, end] = [from(startOfDay(now, timeZone, -1)), before(startOfDay(now, timeZone))];
    return (date) => start(date) && end(date);
  }
  const [newest, oldest] = [recent.get(range), old.get(range)];
  if (newest) return from(now.getTime() - newest * DAY);
  return oldest ? before(now.getTime() - oldest * DAY) : () => true;
}

export type WallClock = Record<"year" | "month" | "day" | "hour" | "minute" | "second", number>;

/** What clocks in a time zone show at an instant. */
export function wallClockIn(instant: Date, timeZone?: string): WallClock {
  const format = new Intl.DateTimeFormat("en-GB", {
    timeZone,
    calendar: "gregory",
    numberingSystem: "latn",
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
    second: "2-digit",
    hourCycle: "h23",
  });
  const parts = format.formatToParts(instant).filter(({ type }) => type !== "literal");
  return Object.fromEntries(parts.map(({ type, value }) => [type, Number(value)])) as WallClock;
}

/** When the day that is `shift` days from today begins in a time zone. */
function startOfDay(now: Date, timeZone?: string, shift = 0): number {
  const { year, month, day } = wallClockIn(now, timeZone);
  const midnight = Date.UTC(year, month - 1, day + shift);
  // The zone's offset at the first guess may not be that at midnight, on a day on which clocks change.
  const guess = midnight - offsetAt(midnight, timeZone);
  return midnight - offsetAt(guess, timeZone);
}

/** How far clocks in a time zone are ahead of UTC, in milliseconds. */
function offsetAt(time: number, timeZone?: string): number {
  const { year, month, day, hour, minute, second } = wallClockIn(new Date(time), timeZone);
  return Date.UTC(year, month - 1, day, hour, minute, second) - Math.floor(time / 1_000) * 1_000;
}
