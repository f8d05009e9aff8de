/*
 * Builds the prompt that has a model shorten a rolling summary. The level picks how freely it may
 * condense, while fixed rules name what has to survive. Values that an earlier rewrite lost are
 * listed by name, and the summary itself comes last.
 */
import { estimateTokens } from "#shared/product/token-estimate.ts";
import { SUMMARY_TEMPLATE } from "./summary-prompt.ts";

/** How much a rewrite may leave out, from little to much. */
export type RewriteLevel = 1 | 2 | 3;

export type RewriteRequest = {
  summary: string;
  /**
   * The aim, while `maxTokens` is the upper bound. Both only appear as words in the prompt:
   * nothing here measures the answer.
   */
  targetTokens: number;
  maxTokens: number;
  /**
   * Chooses the guidance but not the target, so the two have to agree: level 2 speaks of 6/10,
   * which for a summary of 5,000 tokens means a target near 3,000.
   */
  level: RewriteLevel;
  /** What the rewrite before this one lost. */
  missing?: readonly string[];
};

const LEVEL_GUIDANCE: Readonly<Record<RewriteLevel, string>> = {
  1: "Keep about 8/10 of the detail. Merge bullets that say the same or nearly the same. Collapse a run of routine turns into one bullet that gives the range. Drop a bullet that a later one supersedes. Keep every specific name, value and outcome.",
  2: "Keep about 6/10 of the detail. Merge bullets that say the same, collapse runs of routine turns, and drop what a later bullet supersedes. Then merge the bullets about one file, feature or decision into one that covers its whole course. Keep names and values, and drop the steps in between.",
  3: "Keep about 4/10 of the detail: outcomes, standing rules, remembered values, open work and dead ends. Drop single steps and narrative.",
};

/**
 * `parseSummary` finds sections by these same headings, so one renamed here alone would lead the
 * model to write a section that is read as empty.
 */
const RULES = `"## Constraints" holds standing rules and remembered values: names, ports, paths, identifiers, versions, schedules, and statements with must, never or always. Keep each one with its values, once. Drop one only when a later bullet explicitly supersedes it; then keep the newer value and say what changed. A one-off request that was completed is no constraint: move it under "### Done" and collapse it with its neighbours. "## Failed Approaches", "### Blocked", "### In Progress" and "## Next Steps" stay complete. Condense older routine work first; the latest progress keeps the most detail. Copy names, values, paths and identifiers exactly. Invent nothing, and keep the wording when in doubt.`;

/** Asks for a shorter form of a summary that has become too long. */
export function rewritePrompt({ summary, targetTokens, maxTokens, level, missing = [] }: RewriteRequest): string {
  const opening = `Below is the rolling summary of a long conversation. It is the only memory of what happened before the recent turns, and it has grown to about ${estimateTokens(summary)} tokens. Rewrite it to about ${targetTokens} tokens, and to no more than ${maxTokens}, in exactly the same template: keep every heading, write "(none)" under an empty one, use "- " bullets, and add no prose outside the template.`;
  const values = missing.map((value) => `"${value}"`).join(", ");
  // The list of lost values is spread in, so that without any it adds no element; an empty string
  // would leave a gap between the blocks.
  return [
    opening,
    LEVEL_GUIDANCE[level],
    RULES,
    ...(missing.length > 0
      ? [`The previous rewrite lost these values. They must appear exactly as written: ${values}`]
      : []),
    SUMMARY_TEMPLATE,
    `--- current summary ---\n${summary}`,
  ].join("\n\n");
}
