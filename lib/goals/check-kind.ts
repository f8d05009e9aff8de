import type { GoalCheckKind } from "#shared/goals/criteria.ts";

/** In order: a text that speaks of tests and of a page is a matter for the tests. */
const RULES: readonly [GoalCheckKind, RegExp][] = [
  [
    "test",
    /\b(?:tests?|typecheck|lint|ci)\b.*\b(?:pass|passes|passing|green|clean)\b|\b(?:unit|e2e|integration)\s+tests?\b/i,
  ],
  ["http", /\b(?:https?|endpoint|request|responds?|get|post|put|delete|api)\b|\bstatus\s*(?:code\s*)?\d{3}\b/i],
  ["data", /\b(?:migration|column|table|schema|database|db|row|record)s?\b/i],
  ["artifact", /\b(?:screenshot|video|recording)s?\b/i],
  ["browser", /\b(?:browser|page|screen|click|render|renders|rendered|ui|visible|tooltip|hover|refresh)\b/i],
  ["command", /\b(?:grep|command|script|cli|file|exists?|runs?|builds?|compiles?|installs?|exit\s+code)\b/i],
];

/** The sort of evidence that a criterion's words ask for. What fits no rule is for the person to judge. */
export function classifyCheckKind(text: string): GoalCheckKind {
  return RULES.find(([, words]) => words.test(text))?.[0] ?? "human";
}
