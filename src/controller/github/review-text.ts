import { capReviewCommentBody, REVIEW_BODY_MAX_CHARS } from "#lib/runtime/github/review-comment-body.ts";
import { cutText } from "#shared/cut-text.ts";

const EXCERPT_CHARS = 200;
/** What review bots fold away that says nothing of the code. */
const NOISE = [
  "Prompt for AI Agents",
  "Prompt to fix",
  "Review info",
  "Run configuration",
  "Commits",
  "Files selected",
  "Learnings",
].map((label) => label.toLowerCase());

/** What a reviewer said, without what only a bot's own page needs. When nothing is left, all of it. */
export function trimReviewBody(body: string): string {
  // GitHub's own page ends lines with both characters.
  const lines = stripNoiseDetails(body).split(/\r?\n/);
  const said = capReviewCommentBody(lines.map((line) => (isFixLink(line) ? "" : line)).join("\n"));
  const kept = said.replace(/(?:^|\n)\s*---[\s-]*$/, "").trim();
  return kept || cutText(body.trim(), REVIEW_BODY_MAX_CHARS);
}

/** One short line of it. */
export function digestExcerpt(body: string): string {
  const line = trimReviewBody(body)
    .replace(/<[^<>]*>/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  return line.length > EXCERPT_CHARS ? `${cutText(line, EXCERPT_CHARS - 1).trimEnd()}…` : line;
}

/** Takes out the folded parts that are noise, at any depth. What follows a part without an end stays as it is. */
export function stripNoiseDetails(text: string): string {
  const tags = [...text.matchAll(/<details(?=[\s>])|<\/details>/gi)];
  const ends = new Map<number, number>();
  const open: number[] = [];
  for (const { 0: tag, index } of tags) {
    if (!tag.startsWith("</")) open.push(index);
    else if (open.length > 0) ends.set(open.pop()!, index + tag.length);
  }
  let kept = "";
  let from = 0;
  for (const { 0: tag, index } of tags) {
    if (index < from || tag.startsWith("</")) continue;
    const end = ends.get(index);
    if (end === undefined) break;
    if (!isNoise(text.slice(index, end))) continue;
    kept += text.slice(from, index);
    from = end;
  }
  return kept + text.slice(from);
}

function isNoise(block: string): boolean {
  const lower = block.toLowerCase();
  const start = lower.indexOf("<summary");
  const end = lower.indexOf("</summary>", start);
  if (start < 0 || end < 0) return false;
  const label = lower.slice(start, end).replace(/<[^<>]*>/g, "");
  return NOISE.some((noise) => label.includes(noise));
}

/** A bot's offer to mend it by itself. */
function isFixLink(line: string): boolean {
  const offer = line.indexOf("🪄 Fix ");
  return offer >= 0 && line.includes(" on this PR", offer);
}
