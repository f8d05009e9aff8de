/*
 * Describes the panel of reviewers and joins each dimension with its bot. `REVIEW_DIMENSIONS`
 * holds the label, the description and whether it is on by default, while the prompt and the model
 * pool come from the seeds, found by `botSlug`. `predefinedReviewers` puts the two together anew
 * on each call.
 */
import { getHardcodedSystemBotPrompt, SYSTEM_BOT_SEEDS } from "./bot-seeds.ts";

/** What a review can look at. The order is the panel's. */
export type ReviewDimension = { botSlug: string; label: string; description: string; defaultEnabled: boolean };

export const RUNTIME_REVIEW_LABEL = "Runtime";

/**
 * This order counts, not that of the seeds: Reliability is third among the review bots there but
 * fifth here. The four that are on by default come first.
 */
export const REVIEW_DIMENSIONS: readonly ReviewDimension[] = [
  {
    botSlug: "review_correctness",
    label: "Correctness",
    description:
      "Logic errors, broken control flow, missing awaits, null handling, boundary mismatches, and regressions.",
    defaultEnabled: true,
  },
  {
    botSlug: "review_security",
    label: "Security",
    description: "Injection, missing authz, secrets in source, unsafe input handling, and data leaks.",
    defaultEnabled: true,
  },
  {
    botSlug: "review_conventions",
    label: "Conventions",
    description:
      "Deviations from the codebase's established patterns and the project's REVIEW.md / AGENTS.md guidance.",
    defaultEnabled: true,
  },
  {
    botSlug: "review_tests_contracts",
    label: "Tests & contracts",
    description:
      "High-risk regression gaps and factually stale API, schema, serializer, or OpenAPI contracts — no coverage quotas or naming nits.",
    defaultEnabled: true,
  },
  {
    botSlug: "review_reliability",
    label: "Reliability",
    description: "Error handling, races, resource leaks, and missing timeouts on failure paths.",
    defaultEnabled: false,
  },
  {
    botSlug: "review_performance",
    label: "Performance",
    description: "N+1 queries, quadratic algorithms, hot-path allocations, and missing pagination.",
    defaultEnabled: false,
  },
  // Last, so that the panel's first reviewer, whose prompt the others find cached, is no slow one.
  {
    botSlug: "review_runtime",
    label: RUNTIME_REVIEW_LABEL,
    description:
      "Executes the changed code in the live dev sandbox — runner one-liners, real HTTP requests, before/after data checks — and reports observed failures with evidence.",
    defaultEnabled: false,
  },
];

export type PredefinedReviewer = {
  slug: string;
  label: string;
  description: string;
  systemPrompt: string;
  poolSlug: string;
  /**
   * Taken from `defaultEnabled`. Reviewers that are not recommended are still in the list.
   */
  recommended: boolean;
};

/** The reviewers that there is a prompt for, in the panel's order. */
export function predefinedReviewers(): PredefinedReviewer[] {
  // An empty array adds nothing to the result, so `flatMap` filters and maps in one pass and the
  // rest keep their order.
  return REVIEW_DIMENSIONS.flatMap(({ botSlug, label, description, defaultEnabled }) => {
    const systemPrompt = getHardcodedSystemBotPrompt(botSlug);
    // Falls back to "reviewer" both when no seed has the slug and when the seed's pool is null.
    const poolSlug = SYSTEM_BOT_SEEDS.find(({ slug }) => slug === botSlug)?.model_pool_slug ?? "reviewer";
    // An empty prompt counts as none, just like a slug without a seed.
    return systemPrompt
      ? [{ slug: botSlug, label, description, systemPrompt, poolSlug, recommended: defaultEnabled }]
      : [];
  });
}
