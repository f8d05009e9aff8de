const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** How long ago that was, in the fewest characters: now, 2m, 3h, 4d. */
export function shortAge(date: Date, now: Date): string {
  const age = now.getTime() - date.getTime();
  if (age < MINUTE) return "now";
  if (age < HOUR) return `${Math.floor(age / MINUTE)}m`;
  return age < DAY ? `${Math.floor(age / HOUR)}h` : `${Math.floor(age / DAY)}d`;
}

/** How long ago something was, as a phrase: just now, 2m ago; empty for what is no time. */
export function formatRelativeTime(time: Date | string | number | null | undefined, now = Date.now()): string {
  if (time === null || time === undefined || time === "") return "";
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return "";
  const age = shortAge(date, new Date(now));
  return age === "now" ? "just now" : `${age} ago`;
}

/** How long ago data was read, for the person who waits for newer: "just now", "12s ago", "3m ago". */
export function refreshAge(at: number, now: number): string {
  const seconds = Math.max(0, Math.round((now - at) / 1_000));
  if (seconds < 5) return "just now";
  if (seconds < 60) return `${seconds}s ago`;
  const minutes = Math.floor(seconds / 60);
  return minutes < 60 ? `${minutes}m ago` : `${Math.floor(minutes / 60)}h ago`;
}
