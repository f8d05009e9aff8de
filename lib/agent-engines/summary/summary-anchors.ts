import { parseSummary } from "./parse-summary.ts";

/** A name, number or path that a shorter summary must still hold, and where it stood. */
export type Anchor = { value: string; section: string; bullet: string };

const ANCHOR_PATTERNS = [
  // What stands between backticks.
  /`([^`\n]+)`/g,
  // A path of at least two parts.
  /(?:^|[\s("'])((?:\.{0,2}\/)?[\w.-]+(?:\/[\w.-]+)+)/g,
  // A word with letters and digits, such as a version.
  /(?<!\w)((?=[\w.-]*\d)(?=[\w.-]*[A-Za-z])[A-Za-z0-9][\w.-]*[A-Za-z0-9])(?!\w)/g,
  // A number of three digits or more.
  /(?<!\w)(\d{3,}(?:\.\d+)*)(?!\w)/g,
  // The name of a constant.
  /(?<!\w)([A-Z][A-Z0-9]*_[A-Z0-9_]+)(?!\w)/g,
];
const SECTION_LEVELS: Readonly<Record<string, string>> = { "In Progress": "###", Blocked: "###" };

/** The values of a summary that still matter: not what is done, and not what any later look at the files tells. */
export function extractAnchors(summary: string): Anchor[] {
  const { constraints, progress, keyDecisions, failedApproaches, nextSteps } = parseSummary(summary);
  const sections: [string, string[]][] = [
    ["Constraints", constraints],
    ["In Progress", progress.inProgress],
    ["Blocked", progress.blocked],
    ["Key Decisions", keyDecisions],
    ["Failed Approaches", failedApproaches],
    ["Next Steps", nextSteps],
  ];
  const anchors = new Map<string, Anchor>();
  for (const [section, bullets] of sections)
    for (const bullet of bullets)
      for (const pattern of ANCHOR_PATTERNS)
        for (const [, captured = ""] of bullet.matchAll(pattern)) {
          const value = captured.replace(/[.,;:]+$/, "");
          if (value.length > 1 && !anchors.has(value)) anchors.set(value, { value, section, bullet });
        }
  return [...anchors.values()];
}

export function missingAnchors(anchors: readonly Anchor[], summary: string): Anchor[] {
  return anchors.filter(({ value }) => !summary.includes(value));
}

/** Puts back the bullets whose values a shorter summary lost, each under its heading. */
export function repairAnchors(summary: string, missing: readonly Anchor[]): string {
  let repaired = summary;
  for (const [section, anchors] of Map.groupBy(missing, (anchor) => anchor.section)) {
    const bullets = [...new Set(anchors.map(({ bullet }) => `- ${bullet}`))].join("\n");
    repaired = withBullets(repaired, section, bullets);
  }
  return `${repaired.trimEnd()}\n`;
}

function withBullets(summary: string, section: string, bullets: string): string {
  const heading = new RegExp(`^#{2,3}\\s+${section}[^\\S\\n]*$`, "m").exec(summary);
  if (!heading) return `${summary.trimEnd()}\n\n${SECTION_LEVELS[section] ?? "##"} ${section}\n${bullets}\n`;
  const start = heading.index + heading[0].length;
  const next = /^#{2,3}\s/m.exec(summary.slice(start));
  const end = next ? start + next.index : summary.length;
  const body = summary
    .slice(start, end)
    .replace(/^\s*(?:[-*]\s+)?\(none\)\s*$/im, "")
    .trimEnd();
  return `${summary.slice(0, start)}${body}\n${bullets}\n\n${summary.slice(end).trimStart()}`;
}
