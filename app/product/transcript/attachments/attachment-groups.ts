/*
 * Turns the flat list of what a run produced into one summary for each segment. Items that
 * succeeded are split into previews, extra captures and files, while failed recordings are
 * reported apart from other failures. The checks of the remaining attempts are merged into one
 * verdict for each label, and that verdict then helps decide which failures a later screenshot has
 * made good. The input must be in order of production, because "later" means further on in the
 * list.
 */
import type { RunAttachmentItem } from "#shared/product/run-attachment.ts";
import { counted } from "../../shell/base/figure-texts.ts";

/** More captures of one segment are only counted. */
const SHOWN_CAPTURES = 6;

type Check = RunAttachmentItem["checks"][number];

export const isRecording = ({ kind }: Pick<RunAttachmentItem, "kind">): boolean => kind === "video";
export const isCapture = ({ kind }: Pick<RunAttachmentItem, "kind">): boolean =>
  kind === "screenshot" || kind === "video";
/** What is looked at, rather than opened or stored. */
export const isMedia = ({ kind }: Pick<RunAttachmentItem, "kind">): boolean =>
  isCapture({ kind }) || kind === "generated_image";

/**
 * The sort is stable and works on a copy, so recordings and the rest each keep their own order.
 */
export const recordingsFirst = <Item extends Pick<RunAttachmentItem, "kind">>(items: readonly Item[]): Item[] =>
  items.toSorted((one, other) => Number(isRecording(other)) - Number(isRecording(one)));

/** What one segment of a run's work produced, and what that proves. */
export type AttachmentGroup = ReturnType<typeof groupOf>;

/** What a run produced, by the segment of work that produced it, in the order in which the segments began. */
export function attachmentGroups(produced: readonly RunAttachmentItem[]): AttachmentGroup[] {
  // Items without a segment share one group, whose label is null.
  return [...Map.groupBy(produced, ({ segment }) => segment)].map(([label, items]) => groupOf(label, items));
}

function groupOf(label: string | null, produced: readonly RunAttachmentItem[]) {
  const items = recordingsFirst(produced.filter(({ failed }) => !failed));
  const failures = produced.filter((item) => item.failed && !isRecording(item));
  const renderFailures = produced.filter((item) => item.failed && isRecording(item));
  // Failed recordings are left out, so their checks have no say in the verdict and they do not
  // count as unresolved.
  const attempts = produced.filter((item) => !renderFailures.includes(item));
  const checks = mergedChecks(attempts);
  // Of eight captures the last two are extra. Generated images take up none of the six places.
  const extraCaptures = items.filter(isCapture).slice(SHOWN_CAPTURES);
  // The first recording with a summary wins; without one, the latest other item that has a summary
  // is used.
  const summary = items.find((item) => isRecording(item) && item.summary) ?? items.findLast((item) => item.summary);
  return {
    label,
    items,
    checks,
    checkSummary: checkSummary(checks),
    summary: summary?.summary ?? null,
    unresolvedFailures: attempts.filter((attempt) => attempt.failed && !isResolved(attempt, attempts, checks)).length,
    failureLabel: failureLabel(failures),
    renderFailureReasons: distinct(renderFailures.map(({ error }) => error || "The video could not be rendered.")),
    previewItems: items.filter((item) => item.kind !== "document" && !extraCaptures.includes(item)),
    extraCaptures,
    files: items.filter(({ kind }) => kind === "document"),
  };
}

const distinct = (texts: readonly string[]) => [...new Set(texts)];

/** The last word on each check. A recording goes on after its pictures, so that these know better. */
function mergedChecks(attempts: readonly RunAttachmentItem[]): Check[] {
  // Failed screenshots count as well: a label that they check is no longer decided by a recording.
  const pictured = new Set(
    attempts.filter(({ kind }) => kind === "screenshot").flatMap(({ checks }) => checks.map(({ label }) => label)),
  );
  const merged = new Map<string, Check>();
  for (const attempt of attempts) {
    for (const check of attempt.checks) {
      // Setting a label again replaces its check but keeps its first place in the order.
      if (!isRecording(attempt) || !pictured.has(check.label)) merged.set(check.label, check);
    }
  }
  return [...merged.values()];
}

/** Whether a later screenshot shows what the failed attempt was to show. */
function isResolved(
  attempt: RunAttachmentItem,
  attempts: readonly RunAttachmentItem[],
  merged: readonly Check[],
): boolean {
  // The attempt must be the very object in the list. For a copy the index would be -1, and all
  // screenshots would pass as later ones.
  const later = attempts.slice(attempts.indexOf(attempt) + 1).filter(({ kind }) => kind === "screenshot");
  const failing = attempt.checks.filter(({ ok }) => !ok);
  // No failed check tells what to look for, so a later screenshot of the same named segment must
  // be clean. One without checks is enough.
  if (failing.length === 0) {
    return attempt.segment !== null && later.some(({ failed, checks }) => !failed && checks.every(({ ok }) => ok));
  }
  const passes = (checks: readonly Check[], label: string) => checks.some((check) => check.ok && check.label === label);
  // Both conditions are needed: if a label fails, passes and then fails again, a later screenshot
  // did pass, but the last word is a failure, so the first attempt stays unresolved.
  return failing.every(({ label }) => passes(merged, label) && later.some(({ checks }) => passes(checks, label)));
}

function checkSummary(checks: readonly Check[]): string {
  const failed = checks.filter(({ ok }) => !ok).length;
  if (failed > 0) return `${failed} of ${counted(checks.length, "check")} failed`;
  return `${counted(checks.length, "check")} passed`;
}

function failureLabel(failures: readonly RunAttachmentItem[]): string | null {
  if (failures.length === 0) return null;
  // A failure without a message adds to the count but gives no reason.
  const reasons = distinct(failures.flatMap(({ error }) => error || []));
  return [`${counted(failures.length, "capture")} failed`, ...reasons].join(" · ");
}
