import type { CompactionSummary } from "#shared/events/compaction.ts";

const NOTHING = /^\(none\)$/i;

/** Reads a summary that a model wrote into the template. What it left out is empty. */
export function parseSummary(summary: string): CompactionSummary {
  const sections = splitSections(withoutFence(summary));
  const list = (title: string) => bulletsOf(sections.get(title) ?? "");
  return {
    goal: sections.get("goal") ?? "",
    constraints: list("constraints"),
    progress: { done: list("done"), inProgress: list("in progress"), blocked: list("blocked") },
    keyDecisions: list("key decisions"),
    workingPatterns: list("working patterns"),
    failedApproaches: list("failed approaches"),
    nextSteps: list("next steps"),
    relevantFiles: list("relevant files"),
  };
}

/** The texts under the headings, by the headings in lower case. Of two with the same heading the first one counts. */
export function splitSections(text: string): Map<string, string> {
  const sections = new Map<string, string>();
  for (const section of text.split(/^(?=#{2,3}\s+\S)/m)) {
    const [, title, body = ""] = /^#{2,3}\s+([^\n]*)(?:\n([\s\S]*))?$/.exec(section) ?? [];
    const key = title?.trimEnd().toLowerCase();
    if (key !== undefined && !sections.has(key)) sections.set(key, body.trim());
  }
  return sections;
}

function bulletsOf(body: string): string[] {
  const items = body.split("\n").map((line) => line.replace(/^\s*[-*]\s+/, "").trim());
  return items.filter((item) => item !== "" && !NOTHING.test(item));
}

function withoutFence(text: string): string {
  const trimmed = text.trim();
  if (!trimmed.startsWith("```")) return trimmed;
  return trimmed
    .replace(/^```[a-z]*\n?/i, "")
    .replace(/\n?```$/, "")
    .trim();
}
