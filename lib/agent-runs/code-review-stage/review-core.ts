import type { FindingSeverity, StructuredFinding } from "#shared/review/findings.ts";
import { formatRepairCriteria, splitRepairCriteria } from "#shared/review/repair-criteria.ts";
import { clipText } from "./clip-text.ts";

/** More minor findings than these hide what matters. */
const NIT_CAP = 5;
const MAX_FINDING_BODY_CHARS = 2_000;
/** The most severe first. */
const SEVERITIES: readonly FindingSeverity[] = ["blocker", "major", "minor"];

/** What all reviewers of a panel found together. "partial": those who answered found nothing, but not all did. */
export type ReviewResult = {
  status: "clean" | "findings" | "partial";
  text: string;
  findingCount: number;
  /** Who did not answer. */
  reason?: string;
};

/** Puts the findings of all reviewers into one list, the worst first and what several agree on before the rest. */
export function mergeReviews(reported: readonly StructuredFinding[]): ReviewResult {
  const ranked = mergeDuplicates(reported).sort(
    (one, other) =>
      SEVERITIES.indexOf(one.severity) - SEVERITIES.indexOf(other.severity) ||
      other.foundBy.length - one.foundBy.length ||
      one.title.localeCompare(other.title),
  );
  if (ranked.length === 0)
    return { status: "clean", text: "STATUS: clean\n\nAll dimension reviewers reported no findings.", findingCount: 0 };
  const nits = ranked.filter(({ severity }) => severity === "minor");
  // They stand last.
  const kept = ranked.slice(0, ranked.length - Math.max(0, nits.length - NIT_CAP));
  return {
    status: "findings",
    text: resultText(kept, ranked.length - kept.length),
    findingCount: kept.length,
  };
}

/** The same for a panel of which some have not answered: perhaps nobody looked at what they look for. */
export function mergePartialReviews(
  reported: readonly StructuredFinding[],
  { count, silent }: { count: number; silent: readonly string[] },
): ReviewResult {
  const result = mergeReviews(reported);
  if (silent.length === 0) return result;
  const names = new Intl.ListFormat("en").format(silent);
  const reason = `Only ${count - silent.length} of ${count} reviewers answered. Nothing came from ${names}.`;
  return result.status === "clean"
    ? { status: "partial", text: reason, findingCount: 0, reason }
    : { ...result, reason };
}

/** Two reviewers that report the same word for word have one finding. */
function mergeDuplicates(reported: readonly StructuredFinding[]): StructuredFinding[] {
  const sameness = ({ file, line, title, block, repair }: StructuredFinding) =>
    JSON.stringify([file, line, title.toLowerCase().match(/[a-z\d]+/g), block.trim(), repair]);
  return [...Map.groupBy(reported, sameness).values()].map((same) => ({
    ...same[0]!,
    foundBy: [...new Set(same.flatMap(({ foundBy }) => foundBy))],
  }));
}

function resultText(findings: readonly StructuredFinding[], omitted: number): string {
  const counts = SEVERITIES.map(
    (severity) => `${findings.filter((finding) => finding.severity === severity).length} ${severity}`,
  );
  const found = `Deep review found ${findings.length} ${findings.length === 1 ? "finding" : "findings"}`;
  const rest = omitted > 0 ? ` (+${omitted} lower-priority ${omitted === 1 ? "nit" : "nits"} omitted)` : "";
  return ["STATUS: findings", `${found} — ${counts.join(", ")}.${rest}`, ...findings.map(section)].join("\n\n");
}

function section({ block, category, foundBy, repair, severity, title }: StructuredFinding, index: number): string {
  const isAgreed = foundBy.length > 1;
  const tags = [
    severity.toUpperCase(),
    category,
    `confidence: ${isAgreed ? "medium" : "low"}`,
    isAgreed && `agreed by ${foundBy.join(", ")}`,
  ];
  const { body, repair: told } = splitRepairCriteria(block.replace(/^###(?=\s|$)[^\n]*/, "").trim());
  const criteria = repair ?? told;
  return [
    `### F${index + 1}: ${title.replace(/\s+/g, " ")}  [${tags.filter(Boolean).join(" · ")}]`,
    clipText(body, MAX_FINDING_BODY_CHARS, "… [body trimmed]"),
    criteria && `\n${formatRepairCriteria(criteria)}`,
  ]
    .filter(Boolean)
    .join("\n");
}
