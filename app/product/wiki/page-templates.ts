/*
 * Builds the markdown a new page starts with: the title as a heading, then the blocks of its kind,
 * parted by blank lines and closed by one newline.
 */
import type { PageTemplateKind } from "./spaces/wiki-spaces.ts";

/**
 * Each entry becomes a paragraph of its own. With none, `blank` yields just the heading: "# Plan"
 * and a newline for the title "Plan".
 */
const contents: Record<PageTemplateKind, readonly string[]> = {
  blank: [],
  runbook: ["## Purpose", "## Steps", "- [ ] Step one", "## Rollback"],
  bug: ["## Error signature", "## Diagnosis", "## Resolution", "## Freshness"],
  faq: ["## Question", "## Answer"],
};

export const pageStarters = [
  { kind: "runbook", label: "Runbook", description: "Steps to follow and how to roll back." },
  { kind: "bug", label: "Bug analysis", description: "Symptoms, diagnosis and resolution." },
  { kind: "faq", label: "FAQ", description: "Questions your team asks more than once." },
] as const;

/** The whole text of a new page. */
export const pageTemplate = (kind: PageTemplateKind, title: string): string =>
  `${[`# ${title}`, ...contents[kind]].join("\n\n")}\n`;
