/** What a check says of a criterion; "unknown" leaves it as it was. */
export type GoalVerdict = "proven" | "not_proven" | "not_checkable" | "unknown";

/** How a criterion can be judged. */
export type GoalStrategy = "source-verifiable" | "command-verifiable" | "runtime-verifiable" | "not-safely-verifiable";

// Some models emphasise these lines. Who repeats the form, with its choices side by side, has chosen nothing.
const STRATEGY =
  /^[ \t*`]*STRATEGY:[ \t*`]*(source-verifiable|command-verifiable|runtime-verifiable|not-safely-verifiable)\b(?![ \t*`]*\|).*$/im;
const VERDICT = /^[ \t*`]*VERDICT:[ \t*`]*(proven|not[-_]proven|not[-_]checkable|unknown)\b(?![ \t*`]*\|).*$/im;

/** The judgement that a verifier's answer states. */
export function parseGoalVerdict(answer: string): GoalVerdict {
  const said = VERDICT.exec(answer)?.[1]?.toLowerCase().replace("-", "_");
  return (said as GoalVerdict | undefined) ?? "unknown";
}

/** The same with how it was reached. Without a way there is no judgement, and what nobody can check is not proven. */
export function parseGoalVerification(answer: string): { strategy: GoalStrategy | null; verdict: GoalVerdict } {
  const strategy = (STRATEGY.exec(answer)?.[1]?.toLowerCase() as GoalStrategy | undefined) ?? null;
  if (!strategy) return { strategy, verdict: "unknown" };
  return { strategy, verdict: strategy === "not-safely-verifiable" ? "not_checkable" : parseGoalVerdict(answer) };
}

/** The evidence alone, without the lines that state the judgement; the whole answer when it holds nothing else. */
export function evidenceOf(answer: string): string {
  return answer.replace(STRATEGY, "").replace(VERDICT, "").trim() || answer.trim();
}
