import type { FindingSeverity } from "./findings.ts";
import { type RepairCriteria, splitRepairCriteria } from "./repair-criteria.ts";

/** A finding as the text of a whole review tells it. */
export type ReviewFinding = {
  title: string;
  severity: FindingSeverity;
  /** The reviewers who reported the same; empty for one alone. */
  agreedBy: string[];
  /** The file, and the line in it if it is known. */
  location: string | null;
  /** Markdown. */
  body: string;
  repair?: RepairCriteria;
};

const HEADING = /^### F\d+: (.+?) {2}\[(BLOCKER|MAJOR|MINOR)((?: · [^\n]+)?)\]$/gm;
/** Where a finding is, before its severity. */
const LOCATION = /^(?:(\S.*) )?(?:BLOCKER|MAJOR|MINOR)(?:\n|$)/;

function sectionsOf(text: string) {
  const headings = [...text.matchAll(HEADING)];
  return headings.map((heading, at) => ({
    heading,
    section: text.slice(heading.index, headings[at + 1]?.index).trim(),
  }));
}

/** The findings of a review, in its order. */
export function reviewFindings(text: string): ReviewFinding[] {
  return sectionsOf(text).map(({ heading: [line, title, severity, tags], section }) => {
    const { body, repair } = splitRepairCriteria(section.slice(line.length).trim());
    return {
      title: title!,
      severity: severity!.toLowerCase() as FindingSeverity,
      agreedBy: / · agreed by (.+)$/.exec(tags!)?.[1]?.split(", ") ?? [],
      location: LOCATION.exec(body)?.[1] ?? null,
      body: body.replace(LOCATION, "").trim(),
      ...(repair && { repair }),
    };
  });
}

/** The text of a review with those of its findings alone that stand at these places. */
export function chosenFindings(text: string, places: readonly number[]): string {
  return sectionsOf(text)
    .filter((_, at) => places.includes(at))
    .map(({ section }) => section)
    .join("\n\n");
}
