/*
 * Builds the prompt that asks a model to condense a slice of a conversation into a fixed Markdown
 * form. The parts are joined by blank lines: rules of form, a rule on completeness with the wanted
 * length, the empty template and, last of all, the slice as plain text. When the slice already
 * holds a summary, an instruction to carry it over comes before them.
 */
import { type HistoryMessage, SUMMARY_PREFIX } from "#lib/ai-models/history-compression.ts";

/** What a model is told that summarizes conversations. */
export const SUMMARIZER_INSTRUCTIONS = "You summarize conversation slices concisely.";

/** The form of a conversation's summary, which `parseSummary` reads. */
export const SUMMARY_TEMPLATE = `## Goal
## Constraints
## Progress
### Done
### In Progress
### Blocked
## Key Decisions
## Working Patterns
## Failed Approaches
## Next Steps
## Relevant Files`;

/**
 * The marker is spelled out here, while `summaryPrompt` looks for `SUMMARY_PREFIX`; a change to
 * one has to be matched in the other.
 */
const AFTER_PRIOR_SUMMARY = `The slice holds the previous summary: the message that carries the marker "[earlier in conversation, summarized]". It covers everything before the slice and is correct for it. Carry over all of its facts, constraints, decisions, failed approaches, next steps and file paths in full, unless a later message in the slice explicitly replaces one; then give the newer fact and say what changed. Merge the later messages into the same template, and drop nothing because it seems old or finished.`;

const FORM = `Fill in exactly the Markdown template below. Keep every heading, write "(none)" under a heading with nothing to report, use "- " bullets under list headings, and add no prose outside the template.`;

/**
 * The token count is only a wish put in words; nothing here cuts an answer that is longer.
 */
const completeness = (targetTokens: number) =>
  `Completeness comes before brevity. Under "## Constraints", list every standing requirement found anywhere in the slice: rules, limits, thresholds, versions, ports, paths, identifiers, schedules, remembered values, and statements with must, never or always. Give each its own bullet with its specific values, however many there are. Only what still applies to later turns is a constraint. A routine request that was completed belongs under "### Done", and a run of such requests becomes one bullet that gives the range. Aim at about ${targetTokens} tokens overall: spend them on constraints first, and compress tool output and narrative to make room.`;

export type SummaryRequest = { slice: readonly HistoryMessage[]; targetTokens: number };

/** Asks for the summary of a slice of a conversation. */
export function summaryPrompt({ slice, targetTokens }: SummaryRequest): string {
  // Two messages become `USER: Hello`, a blank line and `ASSISTANT: Hi`.
  const text = slice.map((message) => `${message.role.toUpperCase()}: ${message.text}`).join("\n\n");
  // Spreading an empty array leaves no gap at the top when there is no earlier summary.
  return [
    ...(slice.some((message) => message.text.startsWith(SUMMARY_PREFIX)) ? [AFTER_PRIOR_SUMMARY] : []),
    FORM,
    completeness(targetTokens),
    SUMMARY_TEMPLATE,
    `--- conversation slice ---\n${text}`,
  ].join("\n\n");
}
