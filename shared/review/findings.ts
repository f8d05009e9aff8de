import {
  coerceRepairCriteria,
  formatRepairCriteria,
  type RepairCriteria,
  splitRepairCriteria,
} from "./repair-criteria.ts";

/** The fence in which a reviewer lists what it found, for programs. */
export const FINDINGS_FENCE = "tarn-findings";

const PRIORITIES = ["P0", "P1", "P2", "P3"] as const;
export type FindingPriority = (typeof PRIORITIES)[number];

/** A finding as its reviewer wrote it. */
export type Finding = {
  title: string;
  body: string;
  priority: FindingPriority;
  repair?: RepairCriteria;
  /** The reviewer's own estimate, from 0 to 1. */
  confidence?: number;
  file?: string;
  lineStart?: number;
  lineEnd?: number;
};

export type FindingSeverity = "blocker" | "major" | "minor";

/** A finding of one dimension of a review. */
export type StructuredFinding = {
  dimensionLabel: string;
  /** Every dimension that reported it. */
  foundBy: string[];
  title: string;
  file: string | null;
  line: number | null;
  severity: FindingSeverity;
  category: string | null;
  /** Markdown under a heading of its own. */
  block: string;
  repair?: RepairCriteria;
};

const textOf = (value: unknown) => (typeof value === "string" ? value.trim() : "");
const numberOf = (value: unknown) => (typeof value === "number" || textOf(value) ? Number(value) : Number.NaN);

function lineOf(value: unknown): number | undefined {
  const line = numberOf(value);
  return Number.isInteger(line) && line >= 1 ? line : undefined;
}

/** Reads one entry of a fence. What can't be used of it is left out; without a title it is none. */
export function coerceEntry(raw: unknown): Finding | null {
  if (typeof raw !== "object" || raw === null || Array.isArray(raw)) return null;
  const entry = raw as Record<string, unknown>;
  const title = textOf(entry["title"]);
  if (!title) return null;
  const body = textOf(entry["body"]);
  const priority = PRIORITIES.find((known) => known === textOf(entry["priority"]).toUpperCase()) ?? "P1";
  const repair = coerceRepairCriteria(entry["repair"]) ?? splitRepairCriteria(body).repair;
  const confidence = numberOf(entry["confidence"]);
  const file = textOf(entry["file"]);
  const lineStart = lineOf(entry["lineStart"]) ?? lineOf(entry["line"]);
  const lineEnd = lineOf(entry["lineEnd"]);
  return {
    title,
    body,
    priority,
    ...(repair && { repair }),
    ...(confidence >= 0 && confidence <= 1 && { confidence }),
    ...(file && { file }),
    ...(lineStart && { lineStart }),
    ...(lineStart && lineEnd && lineEnd >= lineStart && { lineEnd }),
  };
}

/** The findings in a fence, or null when it holds no list, or one of which nothing can be read. */
export function parseFindingsFenceJson(code: string): Finding[] | null {
  try {
    const entries: unknown = JSON.parse(code);
    if (!Array.isArray(entries)) return null;
    const findings = entries.flatMap((entry) => coerceEntry(entry) ?? []);
    return findings.length === 0 && entries.length > 0 ? null : findings;
  } catch {
    return null;
  }
}

/** Findings quote code, so that only back-ticks at the end of a line close their fence. */
const FENCE = new RegExp(`\`{3,}${FINDINGS_FENCE}[ \\t]*\\r?\\n([\\s\\S]*?)\`{3,}[ \\t]*\\r?$`, "gim");

/** The findings of an answer's last fence, or null when it has none that can be read. */
export function extractFindingsFence(text: string): Finding[] | null {
  const last = [...text.matchAll(FENCE)].at(-1);
  return last ? parseFindingsFenceJson(last[1]!) : null;
}

const severityOf = (priority: FindingPriority): FindingSeverity =>
  priority === "P0" ? "blocker" : priority === "P1" ? "major" : "minor";

export function fencedToStructured(dimensionLabel: string, findings: readonly Finding[]): StructuredFinding[] {
  return findings.map(({ title, body, priority, repair, file = null, lineStart: line = null }) => {
    const severity = severityOf(priority);
    const location = file && (line ? `${file}:${line}` : file);
    const block = [
      `### ${title}`,
      [location, severity.toUpperCase()].filter(Boolean).join(" "),
      splitRepairCriteria(body).body,
      repair && formatRepairCriteria(repair),
    ];
    return {
      dimensionLabel,
      foundBy: [dimensionLabel],
      title,
      file,
      line,
      severity,
      category: null,
      block: block.filter(Boolean).join("\n"),
      ...(repair && { repair }),
    };
  });
}

/** Some models emphasise it. */
const STATUS_LINE = /\s*^[\s*`]*STATUS:[\s*`]+(clean|findings)\b.*$/im;

const FINDING_HEADING = /^###\s/m;

/** Whether a reviewer found something; null for an answer in words that may say either. */
export function parseReviewerStatus(text: string): "clean" | "findings" | null {
  const fenced = extractFindingsFence(text);
  if (fenced) return fenced.length === 0 ? "clean" : "findings";
  const stated = STATUS_LINE.exec(text)?.[1]?.toLowerCase() as "clean" | "findings" | undefined;
  return stated ?? (FINDING_HEADING.test(text) ? "findings" : null);
}

/** What a reviewer found: from the list for programs, or else from its prose. */
export function parseFindings(dimensionLabel: string, text: string): StructuredFinding[] {
  const fenced = extractFindingsFence(text);
  if (fenced) return fencedToStructured(dimensionLabel, fenced);
  const prose = text.replace(STATUS_LINE, "").trim();
  if (!prose) return [];
  const blocks = prose
    .split(/^(?=###\s)/m)
    .filter((block) => FINDING_HEADING.test(block))
    .map((block) => block.trim());
  return (blocks.length > 0 ? blocks : [prose]).map((block) => toStructured(dimensionLabel, block));
}

function toStructured(dimensionLabel: string, block: string): StructuredFinding {
  const heading = block.split("\n", 1)[0]!.replace(/^###(?:\s+|$)/, "");
  const [, file = null, line] = /`?([A-Za-z\d_][\w./-]*\.[A-Za-z\d]+)(?::(\d+))?`?/.exec(block) ?? [];
  const severity = /\b(blocker|major|minor)\b/i.exec(block)?.[1]?.toLowerCase() ?? "major";
  const category = /Category:\s*([a-z]+)/i.exec(block)?.[1]?.toLowerCase() ?? null;
  const { repair } = splitRepairCriteria(block);
  return {
    dimensionLabel,
    foundBy: [dimensionLabel],
    file,
    category,
    block,
    title: heading.replace(/^F\d+:\s*/i, "").trim() || heading.trim() || "finding",
    line: line ? Number(line) : null,
    severity: severity as FindingSeverity,
    ...(repair && { repair }),
  };
}
