import { cutText } from "#shared/cut-text.ts";
import { formatRepairCriteria, splitRepairCriteria } from "#shared/review/repair-criteria.ts";
import { clipText } from "./clip-text.ts";

/** How much of a prompt the findings of a review may take. */
export const MAX_FINDINGS_CHARS = 22_000;
const MIN_BLOCK_CHARS = 160;
/** What a finding keeps beside its heading and its criteria. */
const MIN_BODY_CHARS = 180;

const TRIM_NOTE =
  "[Some finding bodies below were trimmed to fit this prompt. Every finding is present; the full review text is on this thread's code-review card.]";
const CUT_NOTE = "[findings truncated — address the findings above]";

/** The findings of a review, short enough for a prompt. Long ones lose text before any is left out. */
export function fitFindingsToBudget(text: string): string {
  if (text.length <= MAX_FINDINGS_CHARS) return text;
  return fitFindings(text) ?? `${cutText(text, MAX_FINDINGS_CHARS - CUT_NOTE.length - 2)}\n\n${CUT_NOTE}`;
}

function fitFindings(text: string): string | null {
  const [preamble = "", ...findings] = text.split(/^(?=###\s)/m).map((part) => part.trim());
  const head = [preamble, TRIM_NOTE].filter(Boolean).join("\n\n");
  let pool = MAX_FINDINGS_CHARS - head.length - 2 * findings.length;
  if (findings.length === 0 || pool < MIN_BLOCK_CHARS * findings.length) return null;

  const reserved = findings.map(reservedFor);
  let open = reserved.reduce((sum, room) => sum + room, 0);
  const allFit = open <= pool;
  const fitted = [...findings];
  // What short ones leave goes to the longer ones.
  const shortestFirst = findings.map((_, index) => index).sort((a, b) => findings[a]!.length - findings[b]!.length);
  for (const [visited, index] of shortestFirst.entries()) {
    const left = findings.length - visited;
    const share = allFit ? reserved[index]! + Math.floor((pool - open) / left) : Math.floor(pool / left);
    fitted[index] = shrinkFinding(findings[index]!, share);
    pool -= fitted[index]!.length;
    open -= reserved[index]!;
  }
  return [head, ...fitted].join("\n\n");
}

function parts(finding: string) {
  const [heading = ""] = finding.split("\n", 1);
  const { body, repair } = splitRepairCriteria(finding.slice(heading.length + 1));
  return { heading, body, criteria: repair && formatRepairCriteria(repair) };
}

function reservedFor(finding: string): number {
  const { heading, criteria } = parts(finding);
  const room = criteria ? heading.length + criteria.length + MIN_BODY_CHARS : MIN_BLOCK_CHARS;
  return Math.min(finding.length, room);
}

/** The heading stays, then the criteria, by which the repair is judged; the words between them give way. */
function shrinkFinding(finding: string, room: number): string {
  if (finding.length <= room) return finding;
  const { heading, body, criteria } = parts(finding);
  const left = room - heading.length - 1;
  if (left <= 0) return clipText(heading, room, "…");
  if (!criteria) return `${heading}\n${clipText(body, left, "… [body trimmed]")}`;
  const forBody = left - criteria.length - 2;
  if (forBody >= 80) return `${heading}\n${clipText(body, forBody, "… [body trimmed]")}\n\n${criteria}`;
  const forEach = Math.max(1, Math.floor((left - 2) / 3));
  const lines = criteria.split("\n").map((line) => cutText(clipText(line, forEach, "… [criteria trimmed]"), forEach));
  return `${heading}\n${lines.join("\n")}`;
}
