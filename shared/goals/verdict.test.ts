/*
 * Feeds whole verifier answers to the parser and pins the strategy and verdict read from each,
 * then checks which text remains as evidence. Both functions search with the same two patterns and
 * act on the first match of each.
 */
import { expect, test } from "vitest";
import { evidenceOf, parseGoalVerification } from "./verdict.ts";

// NOT-PROVEN is lowered and its hyphen turned into an underscore. The strategy
// not-safely-verifiable overrides even a stated "proven".
test.each([
  ["STRATEGY: source-verifiable\nVERDICT: proven\n\nSeen in a.ts.", "source-verifiable", "proven"],
  [
    "I ran them.\n  strategy: Command-Verifiable\n\tVerdict: NOT-PROVEN (1 of 3 fails)",
    "command-verifiable",
    "not_proven",
  ],
  ["STRATEGY: not-safely-verifiable\nVERDICT: proven", "not-safely-verifiable", "not_checkable"],
  ["STRATEGY: runtime-verifiable\nIt looks fine.", "runtime-verifiable", "unknown"],
  ["VERDICT: proven", null, "unknown"],
  ["**STRATEGY:** `command-verifiable`\n**VERDICT: proven**", "command-verifiable", "proven"],
  // The form itself, with nothing chosen.
  [
    "STRATEGY: source-verifiable|command-verifiable\nVERDICT: proven|not_proven\n\nSTRATEGY: source-verifiable\nVERDICT: not_proven",
    "source-verifiable",
    "not_proven",
  ],
])("a verifier that answers %j has judged so", (answer, strategy, verdict) => {
  expect(parseGoalVerification(answer)).toEqual({ strategy, verdict });
});

test("evidence goes without the lines of the judgement, unless there is nothing else", () => {
  expect(evidenceOf("STRATEGY: source-verifiable\nVERDICT: proven\n\nSeen.\nVERDICT: is a word")).toBe(
    "Seen.\nVERDICT: is a word",
  );
  // Removing the only line leaves an empty string, so the trimmed answer is returned instead.
  expect(evidenceOf("VERDICT: proven\n")).toBe("VERDICT: proven");
});
