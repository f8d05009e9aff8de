/** How often Tarn looks around by itself, as the person chooses it. */
export const cadences = {
  off: { label: "Off", cron: null },
  hourly: { label: "Every hour", cron: "0 * * * *" },
  daily: { label: "Every morning", cron: "0 8 * * *" },
  weekly: { label: "Every Monday", cron: "0 8 * * 1" },
  custom: { label: "Custom", cron: null },
} as const;
export type Cadence = keyof typeof cadences;

/** The choice that a stored expression stands for. */
export function cadenceOf(cron: string | null): Cadence {
  if (cron === null) return "off";
  const known = (Object.keys(cadences) as Cadence[]).find((cadence) => cadences[cadence].cron === cron);
  return known ?? "custom";
}
