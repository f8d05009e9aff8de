type Moment = Date | string | number;

const short = new Intl.DateTimeFormat(undefined, {
  month: "short",
  day: "numeric",
  hour: "2-digit",
  minute: "2-digit",
  hourCycle: "h23",
});
const withYear = new Intl.DateTimeFormat(undefined, { dateStyle: "medium", timeStyle: "short", hourCycle: "h23" });

/** "Jun 18, 11:05"; nothing for a time that is none. */
export const momentText = (at: Moment): string => written(short, at);

/** "Jun 18, 2026, 11:05"; nothing for a time that is none. */
export const dateTimeText = (at: Moment): string => written(withYear, at);

const clock = new Intl.DateTimeFormat(undefined, { hour: "2-digit", minute: "2-digit", hourCycle: "h23" });
const day = new Intl.DateTimeFormat(undefined, { day: "numeric", month: "short" });

/** "Jun 18"; nothing for a time that is none. */
export const dayText = (at: Moment): string => written(day, at);

/** For a margin: "11:05" today, "Jun 18" on any other day. */
export function marginTime(at: Moment, now = new Date()): string {
  return written(new Date(at).toDateString() === now.toDateString() ? clock : day, at);
}

function written(format: Intl.DateTimeFormat, at: Moment): string {
  const date = new Date(at);
  return Number.isNaN(date.getTime()) ? "" : format.format(date);
}
