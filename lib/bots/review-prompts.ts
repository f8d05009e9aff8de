import { botText } from "./bot-text.ts";

/** Parts what all reviewers of a panel share from what each of them looks for. */
export const DIMENSION_LENS_MARKER = "=== YOUR DIMENSION ===\n";

/** What every reviewer holds a change against. */
export const REVIEW_CALIBRATION = botText("review-calibration");
/** How a finding says what its repair has to achieve. */
export const REPAIR_CRITERIA_INSTRUCTION = botText("review-repair-criteria");

const preamble = botText("review-preamble", {
  calibration: REVIEW_CALIBRATION,
  repair_criteria: REPAIR_CRITERIA_INSTRUCTION,
});
const DIMENSION_REVIEWER_PREAMBLE = `${preamble}\n\n${DIMENSION_LENS_MARKER}`;

/** The prompt of the reviewer of one dimension. */
export function dimensionPrompt(lens: string): string {
  return DIMENSION_REVIEWER_PREAMBLE + botText(lens);
}
