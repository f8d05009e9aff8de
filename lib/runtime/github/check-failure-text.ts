/*
 * Turns failed checks into one Markdown text that keeps to a length limit. The formatter first
 * renders every block with its whole log and returns that if it fits. Otherwise it starts again
 * without logs and hands the room that is left to one log after another, rendering again each time
 * to measure. Summaries and messages are clipped to fixed lengths either way, so what differs
 * between the attempts is how much of the logs is shown.
 */
import { cutText, textEnd } from "#shared/cut-text.ts";

const SUMMARY_LENGTH = 1_200;
const MESSAGE_LENGTH = 500;
const TRUNCATED = "\n…[truncated]";
const LOG_TRUNCATED = "…[log truncated]";

export type Annotation = {
  path: string;
  startLine: number | null;
  title: string | null;
  message: string;
};

export type CheckFailure = {
  name: string;
  conclusion: string;
  detailsUrl: string | null;
  summary: string | null;
  annotations: Annotation[];
  logTail: string | null;
  logTruncated: boolean;
};

/** What failed checks say, within `maxChars`. The logs give way first, the later ones before the earlier. */
export function formatCheckFailureContext(
  failures: readonly CheckFailure[],
  { totalFailed, maxChars }: { totalFailed: number; maxChars: number },
): { text: string; truncated: boolean } {
  const hidden = totalFailed - failures.length;
  const logs = failures.map(({ logTail }) => logTail?.trim() || null);
  const render = (shown: readonly (string | null)[]) =>
    [
      ...failures.map((failure, index) => failureBlock(failure, jobLog(logs[index]!, shown[index]!))),
      ...(hidden > 0 ? [`…and ${hidden} more failing check(s).`] : []),
    ].join("\n\n");

  const whole = render(logs);
  if (whole.length <= maxChars)
    return { text: whole, truncated: hidden > 0 || failures.some(({ logTruncated }) => logTruncated) };

  const limit = Math.max(0, maxChars - TRUNCATED.length);
  let shown: (string | null)[] = logs.map(() => null);
  // Stands when no log finds room. If the blocks are over the limit even without logs, they are
  // cut here and the loop skips every log, since a marker would only make them longer.
  let text = cutText(render(shown), limit);
  for (const [index, log] of logs.entries()) {
    // Measured with the marker in place. The fence is sized by the whole log, so it is as wide
    // here as in the final text. The 1 taken off below pays for the line break after the marker.
    const room = limit - render(shown.with(index, LOG_TRUNCATED)).length;
    if (log === null || room < 0) continue;
    const end = textEnd(log, Math.max(0, room - 1)).trimStart();
    shown = shown.with(index, end ? `${LOG_TRUNCATED}\n${end}` : LOG_TRUNCATED);
    text = render(shown);
  }
  return { text: text + TRUNCATED, truncated: true };
}

function failureBlock(
  { name, conclusion, summary, annotations, detailsUrl }: CheckFailure,
  log: readonly string[],
): string {
  return [
    `### Failing check: ${name} (${conclusion})`,
    ...(summary ? [clip(summary, SUMMARY_LENGTH)] : []),
    ...(annotations.length > 0 ? ["#### Annotations", ...annotations.map(annotationLine)] : []),
    ...log,
    ...(detailsUrl ? [`[Open check details](${detailsUrl})`] : []),
  ].join("\n");
}

function annotationLine({ path, startLine, title, message }: Annotation): string {
  // Without a line number the path stands alone, and an empty path drops out of the head.
  const location = path && startLine !== null ? `${path}:${startLine}` : path;
  const head = [location, title].filter(Boolean).join(" — ");
  return `- ${head && `${head}: `}${clip(message, MESSAGE_LENGTH)}`;
}

/** The part of a log that is shown, in a fence that nothing in the log can end. */
function jobLog(log: string | null, shown: string | null): string[] {
  if (log === null || shown === null) return [];
  const ticks = log.match(/`+/g)?.map((run) => run.length) ?? [];
  // One backtick more than the longest run in the log and at least three, so a run of 4 gives a
  // fence of 5.
  const fence = "`".repeat(ticks.reduce((longest, length) => Math.max(longest, length + 1), 3));
  return ["#### Job log", "_Tail — the failure is usually here._", `${fence}text`, shown, fence];
}

function clip(text: string, length: number): string {
  const trimmed = text.trim();
  return trimmed.length > length ? `${cutText(trimmed, length)}…` : trimmed;
}
