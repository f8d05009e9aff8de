import { Cron } from "croner";

export type Cadence = {
  /** Five fields: minute, hour, day, month, weekday. */
  expression: string;
  timezone: string;
};

/**
 * The first time after `from` that the expression names in its time zone; null when it names none, as on 30 February.
 * It throws when the expression or the zone cannot be read.
 */
export function nextCronFire({ expression, timezone }: Cadence, from: Date): Date | null {
  // The library also takes single dates and nicknames.
  if (expression.trim().split(/\s+/).length !== 5) throw new Error(`"${expression}" does not have five fields.`);
  return new Cron(expression, { mode: "5-part", timezone }).nextRun(from);
}

/** Whether the time zone database of this machine knows the name. */
export function validTimezone(name: string): boolean {
  try {
    new Intl.DateTimeFormat("en", { timeZone: name });
    return true;
  } catch {
    return false;
  }
}
