import type { CodexUsage } from "#ipc/provider.ts";
import type { Tone } from "#kit/tones.ts";

export type UsageLimit = Pick<CodexUsage, "allowed" | "limitReached" | "primary" | "secondary">;

const AT_LIMIT = { label: "At limit", tone: "danger" } as const;
const AVAILABLE = { label: "Available", tone: "success" } as const;

/** Whether more can be asked under a limit, as far as its provider tells. */
export function usageLimitStatus(limit: UsageLimit): { label: string; tone: Tone } {
  const { allowed, limitReached, primary, secondary } = limit;
  if (allowed !== null) return allowed ? AVAILABLE : { label: "Blocked", tone: "danger" };
  if (limitReached !== null) return limitReached ? AT_LIMIT : AVAILABLE;
  const isUsedUp = [primary, secondary].some((window) => window?.usedPercent === 100);
  return isUsedUp ? AT_LIMIT : { label: "Status unavailable", tone: "neutral" };
}

/** "37.25% used · 62.8% left" */
export const usedAndLeft = (usedPercent: number): string =>
  `${usedPercent}% used · ${Math.round((100 - usedPercent) * 10) / 10}% left`;

/** How long a window of a limit is: "5-hour limit", "Weekly limit". */
export function windowLabel(minutes: number | null): string {
  if (minutes === null) return "Usage limit";
  const days = minutes / 1_440;
  if (days === 7) return "Weekly limit";
  if (days >= 1) return `${Math.round(days)}-day limit`;
  return minutes >= 60 ? `${Math.round(minutes / 60)}-hour limit` : `${minutes}-minute limit`;
}
