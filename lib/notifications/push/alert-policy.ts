import type { NotificationPreferences } from "#ipc/notifications.ts";

const MINUTE_S = 60;
const MINUTE_MS = 60_000;

/** What an alert is about, which decides how long it is worth an interruption. */
export type AlertKind =
  /** A run is parked on a question or a permission ask. */
  | "run_blocked"
  /** A finished turn waits on the person's reply, or on a step only they can take. */
  | "response_needs_you"
  | "plan_review"
  | "goal_needs_you"
  /** Work ended: a run finished or failed, or a goal was achieved. */
  | "completed"
  /** A pull request's checks settled. */
  | "pr_settled"
  /** Somebody asked for the person by name. */
  | "mention"
  | "comment_reply"
  | "forum_activity"
  | "build_failing"
  | "test";

export type AlertPolicy = {
  ttlSeconds: number;
  urgency: "high" | "normal";
  /** After this time the alert no longer interrupts; null: it always does. */
  staleAfterMs: number | null;
};

const blocking: AlertPolicy = { ttlSeconds: 30 * MINUTE_S, urgency: "high", staleAfterMs: null };
const social: AlertPolicy = { ttlSeconds: 60 * MINUTE_S, urgency: "normal", staleAfterMs: 60 * MINUTE_MS };

export const PUSH_ALERT_POLICY: Readonly<Record<AlertKind, AlertPolicy>> = {
  run_blocked: blocking,
  response_needs_you: blocking,
  plan_review: blocking,
  goal_needs_you: blocking,
  completed: { ttlSeconds: 15 * MINUTE_S, urgency: "normal", staleAfterMs: 5 * MINUTE_MS },
  pr_settled: { ttlSeconds: 30 * MINUTE_S, urgency: "normal", staleAfterMs: 30 * MINUTE_MS },
  mention: social,
  comment_reply: social,
  forum_activity: social,
  build_failing: social,
  test: { ttlSeconds: 5 * MINUTE_S, urgency: "high", staleAfterMs: null },
};

const UNCLASSIFIED_POLICY: AlertPolicy = { ttlSeconds: 30 * MINUTE_S, urgency: "normal", staleAfterMs: null };

export function pushAlertPolicy(kind: string): AlertPolicy {
  return Object.hasOwn(PUSH_ALERT_POLICY, kind) ? PUSH_ALERT_POLICY[kind as AlertKind] : UNCLASSIFIED_POLICY;
}

/** Whether what happened is too long ago to interrupt somebody for. Without a time it is news. */
export function isStaleAlert(kind: string, eventAt: number | null, now: number): boolean {
  const { staleAfterMs } = pushAlertPolicy(kind);
  return staleAfterMs !== null && eventAt !== null && now - eventAt > staleAfterMs;
}

export type DeliveryVerdict =
  { deliver: true } | { deliver: false; reason: "already-recorded" | "viewing" | "stale" | "off" };

type Delivery = {
  recorded: boolean;
  /** The person has its subject in front of them. */
  viewing: boolean;
  alert: string;
  eventAt: number | null;
  now: number;
  /** The person wants notifications of the operating system. */
  enabled: boolean;
};

/** Whether an alert interrupts the person, or waits in the inbox. */
export function osDeliveryVerdict({ recorded, viewing, alert, eventAt, now, enabled }: Delivery): DeliveryVerdict {
  const no = (reason: Extract<DeliveryVerdict, { deliver: false }>["reason"]) => ({ deliver: false, reason }) as const;
  if (!recorded) return no("already-recorded");
  if (viewing) return no("viewing");
  if (isStaleAlert(alert, eventAt, now)) return no("stale");
  return enabled ? { deliver: true } : no("off");
}

/** Notifications stay on screen until the person acts, unless they chose otherwise. */
export const stickyPush = ({ stickyPush }: NotificationPreferences): boolean => stickyPush !== false;
