import { isAskUserCall } from "#shared/events/tool-calls.ts";
import type { ActivityItem } from "./activity-items.ts";

/** A stretch of a run between two points where the person took part, or such a point itself. */
export type ActivitySegment = {
  key: string;
  items: ActivityItem[];
  /** The last one, which may still grow. */
  isCurrent: boolean;
  /** In milliseconds since the epoch. */
  startAt: number | null;
  endAt: number | null;
  /** It ended at a question, or at the answer to one. */
  beforeQuestion: boolean;
  /** Nobody knows when it began or ended. */
  untimed: boolean;
};

const isQuestion = (item: ActivityItem) => item.kind === "tool" && isAskUserCall(item.invocation.call);
const isAnswer = (item: ActivityItem) => item.kind === "part" && item.part.type === "question-answered";

/** Cuts a run's activity where the person took part. */
export function splitActivitySegments(items: readonly ActivityItem[]): ActivitySegment[] {
  const segments: ActivitySegment[] = [];
  let current = segment("activity-root", { isCurrent: true });
  items.forEach((item, index) => {
    const asks = isQuestion(item) || isAnswer(item);
    if (!asks && item.kind !== "injected-prompt" && item.kind !== "review-guidance") {
      current.items.push(item);
      return;
    }
    const at = startOf(item);
    segments.push({
      ...current,
      isCurrent: false,
      endAt: at,
      beforeQuestion: asks,
      untimed: current.untimed || at === null,
    });
    segments.push(segment(item.key, { items: [item] }));
    const startAt = asks ? (endOf(item) ?? nextToolStart(items, index)) : at;
    current = segment(`after:${item.key}`, { isCurrent: true, startAt, untimed: startAt === null });
  });
  return [...segments, current];
}

const segment = (key: string, fields: Partial<ActivitySegment>): ActivitySegment => ({
  key,
  items: [],
  isCurrent: false,
  startAt: null,
  endAt: null,
  beforeQuestion: false,
  untimed: false,
  ...fields,
});

function startOf(item: ActivityItem): number | null {
  if (item.kind === "tool") return item.invocation.call.startedAt;
  if (item.kind === "injected-prompt") return item.injected.ts;
  return item.kind === "review-guidance" ? item.guidance.ts : null;
}

function endOf(item: ActivityItem): number | null {
  if (item.kind === "part" && item.part.type === "question-answered") return item.part.answeredAt ?? null;
  const { call, result } = item.kind === "tool" ? item.invocation : {};
  return call && result && result.elapsedMs > 0 ? call.startedAt + result.elapsedMs : null;
}

function nextToolStart(items: readonly ActivityItem[], index: number): number | null {
  const next = items.slice(index + 1).find((item) => item.kind === "tool");
  return next?.kind === "tool" ? next.invocation.call.startedAt : null;
}

/** A fixed duration, or the instant from which a clock runs. */
export type Timing = { ms: number | null; at: number | null };

const UNKNOWN: Timing = { ms: null, at: null };

/** How long a segment took, given how long its run has taken. */
export function segmentTiming(
  { startAt, endAt, untimed }: Pick<ActivitySegment, "startAt" | "endAt" | "untimed">,
  run: Timing,
  runStart: number | null,
  end: number | null = null,
): Timing {
  if (untimed) return UNKNOWN;
  if (startAt === null && endAt === null) return run;
  const start = startAt ?? runStart;
  if (start === null) return UNKNOWN;
  const last = endAt ?? end;
  if (last !== null) return { ms: Math.max(0, last - start), at: null };
  if (run.at !== null) return { ms: 0, at: start };
  return runStart === null || run.ms === null ? UNKNOWN : { ms: Math.max(0, runStart + run.ms - start), at: null };
}
