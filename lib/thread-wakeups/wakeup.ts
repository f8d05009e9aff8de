import type { Cadence } from "./cron.ts";

export type Recurrence = { kind: "interval"; seconds: number } | ({ kind: "cron" } & Cadence);

/** What a thread is to do later by itself. Instants are ISO-8601 text in UTC. */
export type WakeupPlan = {
  /** A wake-up resumes what the agent was at, once. A schedule is what the person wants done at a time, or repeatedly. */
  kind: "wakeup" | "schedule";
  reason: string;
  prompt: string | null;
  nextFireAt: string;
  recurrence: Recurrence | null;
  maxOccurrences: number;
  expiresAt: string | null;
};

export type WakeupState = "pending" | "done" | "cancelled" | "superseded" | "failed";

export type Wakeup = Omit<WakeupPlan, "nextFireAt"> & {
  id: string;
  threadId: string;
  createdByRunId: string | null;
  /** Null once it has ended. */
  nextFireAt: string | null;
  /** How often it has fired. */
  occurrences: number;
  state: WakeupState;
  endedReason: string | null;
  lastFiredAt: string | null;
  lastRunId: string | null;
  createdAt: string;
};
