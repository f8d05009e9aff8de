/*
 * Turns the slug of a run into a short title: a fixed label if there is one, else words made from
 * the slug.
 */
import type { ConversationRun } from "#shared/product/conversation.ts";

const labels: Readonly<Record<string, string>> = {
  commit: "Commit stage",
  pull_request: "Pull request stage",
  code_reviewer: "Code review",
  code_review_applier: "Apply code review",
  review_explorer: "Review context",
  review_summarizer: "Review summary",
  code_verifier: "Finding verification",
  review_correctness: "Correctness review",
  review_security: "Security review",
  review_reliability: "Reliability review",
  review_conventions: "Conventions review",
  review_performance: "Performance review",
  review_tests_contracts: "Tests & contracts review",
  stage_pipeline: "Stage pipeline",
  "sandbox-side-agent": "Sandbox side agent",
  "db-browser-ask": "Ask the database",
};

/** What a run that is no prompt is called. */
export function runLabel({ botSlug, parentRunId }: Pick<ConversationRun, "botSlug" | "parentRunId">): string {
  if (!botSlug) return "Run";
  // Only own keys count; a slug such as "constructor" would otherwise find something inherited.
  if (Object.hasOwn(labels, botSlug)) return labels[botSlug]!;
  if (botSlug.startsWith("org_review:")) return "Custom code review";
  if (parentRunId === null) return "Run";
  // Runs of dashes and underscores become one space: "data-import__check" gives "Data import
  // check", while "--" leaves nothing and falls back to "Run".
  const words = botSlug.replaceAll(/[-_]+/g, " ").trim();
  return words ? words.charAt(0).toUpperCase() + words.slice(1) : "Run";
}
