/*
 * Translates between the stored autonomy settings and the texts of a form. `fieldsOf` fills the
 * form, and `settingsOf` turns it back, leaving the judgement to the shared settings schema and
 * wording its refusals for the person.
 */
import { z } from "zod";
import { DEFAULT_TARN_AUTONOMY, type TarnAutonomySettings, tarnAutonomySettingsSchema } from "#ipc/tarn-autonomy.ts";
import { type Cadence, cadenceOf, cadences } from "./cadence.ts";

/** The settings as the person edits them: numbers are what was typed. */
export const autonomyFieldsSchema = z.strictObject({
  autonomy: z.enum(["guided", "autonomous"]),
  direction: z.string(),
  cadence: z.enum(Object.keys(cadences) as [Cadence, ...Cadence[]]),
  customCron: z.string(),
  timezone: z.string(),
  dailySpendCapUsd: z.string(),
  totalDailySpendCapUsd: z.string(),
  maxInFlight: z.string(),
});
export type AutonomyFields = z.infer<typeof autonomyFieldsSchema>;

export function fieldsOf(settings: TarnAutonomySettings): AutonomyFields {
  // The stored expression fills `customCron` even when it matches a preset: "0 8 * * *" gives the
  // cadence "daily", and switching to "custom" starts from that same text.
  const { autonomy, direction, cadenceCron } = settings;
  return {
    autonomy,
    direction,
    cadence: cadenceOf(cadenceCron),
    customCron: cadenceCron ?? "",
    timezone: timezoneOf(settings),
    dailySpendCapUsd: String(settings.dailySpendCapUsd),
    totalDailySpendCapUsd: String(settings.totalDailySpendCapUsd),
    maxInFlight: String(settings.maxInFlight),
  };
}

/** Nobody chose the zone that stands there from the beginning: a morning is one where the person is. */
function timezoneOf({ cadenceCron, cadenceTimezone }: TarnAutonomySettings): string {
  // A zone counts as chosen once there is a schedule or it differs from the default. Otherwise the
  // zone of the browser is shown, and "UTC" if it names none.
  const isChosen = cadenceCron !== null || cadenceTimezone !== DEFAULT_TARN_AUTONOMY.cadenceTimezone;
  return (isChosen && cadenceTimezone) || Intl.DateTimeFormat().resolvedOptions().timeZone || "UTC";
}

/**
 * `Number("")` is 0, so an emptied allowance would pass for $0. NaN makes the schema refuse it
 * instead.
 */
const numberOf = (text: string): number => (text.trim() === "" ? Number.NaN : Number(text));

/**
 * These sentences only describe the limits; the schema enforces them, so both have to change
 * together.
 */
const FAULTS: Record<keyof Omit<TarnAutonomySettings, "state" | "autonomy">, string> = {
  direction: "The direction has at most 4,000 characters.",
  cadenceCron: "A schedule of your own has five fields: minute, hour, day, month and weekday.",
  cadenceTimezone: "Choose a time zone.",
  dailySpendCapUsd: "The allowance for reviews is an amount from $0 to $10,000.",
  totalDailySpendCapUsd: "The allowance for all work is an amount from $0 to $10,000.",
  maxInFlight: "Threads at a time are a whole number from 1 to 16.",
};

/** The settings that the fields say, or what is wrong with them. What the fields do not hold stays as it is stored. */
export function settingsOf(
  fields: AutonomyFields,
  { state }: Pick<TarnAutonomySettings, "state">,
): { settings: TarnAutonomySettings } | { fault: string } {
  // `state` has no field in the form, so it is taken from the stored settings.
  const { autonomy, direction, cadence, customCron, timezone } = fields;
  const read = tarnAutonomySettingsSchema.safeParse({
    state,
    autonomy,
    direction,
    cadenceCron: cadence === "custom" ? customCron : cadences[cadence].cron,
    cadenceTimezone: timezone.trim(),
    dailySpendCapUsd: numberOf(fields.dailySpendCapUsd),
    totalDailySpendCapUsd: numberOf(fields.totalDailySpendCapUsd),
    maxInFlight: numberOf(fields.maxInFlight),
  });
  if (read.success) return { settings: read.data };
  // The first part of an issue's path names the setting. Two issues with one setting give the same
  // sentence, which the set below keeps once.
  const faults = read.error.issues.map(({ path }) => FAULTS[path[0] as keyof typeof FAULTS]);
  return { fault: [...new Set(faults)].join(" ") };
}
