/*
 * Keeps the application's bots in one table and makes the lookups that other modules use. The
 * short tuples in `rows` become `SYSTEM_BOT_SEEDS`, and `seeds` indexes those by slug for the two
 * lookup functions. All of it happens while the module loads, prompts included, so the order
 * matters: the constants at the end call a lookup and have to stand below `seeds`.
 */
import { isForumAgentSlug } from "#shared/forum-agents/roster.ts";
import { botText } from "./bot-text.ts";
import { dimensionPrompt } from "./review-prompts.ts";
import { SPECIALIST_PERSONA_CORES, specialistPersona } from "./specialist-personas.ts";

/** One of the application's own bots. Its slug names it on runs and forum posts. */
export type BotSeed = {
  /**
   * Has to be unique: of two seeds with the same slug, `seeds` would hold the later, while the
   * list would still show both.
   */
  slug: string;
  name: string;
  system_prompt: string;
  /** Where its model is chosen from. */
  model_pool_slug: "classification" | "commit" | "reviewer" | "ask" | "complex_coding" | "summary" | null;
  /** People and agents can summon it by its handle. */
  mentionable?: true;
};

/**
 * The pool comes before the flag, so a mentionable bot without a pool has to spell out null, as
 * the researcher's row does.
 */
type Row = [slug: string, name: string, prompt: string, pool?: BotSeed["model_pool_slug"], mentionable?: true];

/**
 * Slugs are looked up by their exact text elsewhere. Renaming a review row without its `botSlug`
 * in the review dimensions drops that reviewer from the panel, and renaming "tarnwick" leaves
 * `BOT_PERSONA` empty, both without an error. The order of the rows carries over to the seeds and
 * to the mentionable specialists.
 */
const rows: Row[] = [
  ["tarnwick", "TarnWick", botText("tarnwick")],
  ["project_lead", "Project Lead", botText("project-lead")],
  ["prompt_reviewer", "TarnWick (Prompt Reviewer)", botText("prompt-reviewer")],
  ["mode_classifier", "TarnWick (Mode Classifier)", botText("mode-classifier")],
  ["new_project_classifier", "TarnWick (New Project Classifier)", botText("new-project-classifier"), "classification"],
  ["commit", "TarnWick (Commit)", botText("commit"), "commit"],
  ["pull_request", "TarnWick (Pull Request)", botText("pull-request"), "commit"],
  ["code_reviewer", "TarnWick (Code Reviewer)", botText("code-reviewer"), "reviewer"],
  ["review_correctness", "TarnWick (Review: Correctness)", dimensionPrompt("review-correctness"), "reviewer"],
  ["review_security", "TarnWick (Review: Security)", dimensionPrompt("review-security"), "reviewer"],
  ["review_reliability", "TarnWick (Review: Reliability)", dimensionPrompt("review-reliability"), "reviewer"],
  ["review_conventions", "TarnWick (Review: Conventions)", dimensionPrompt("review-conventions"), "reviewer"],
  ["review_performance", "TarnWick (Review: Performance)", dimensionPrompt("review-performance"), "reviewer"],
  [
    "review_tests_contracts",
    "TarnWick (Review: Tests & Contracts)",
    dimensionPrompt("review-tests-contracts"),
    "reviewer",
  ],
  ["review_runtime", "TarnWick (Review: Runtime)", dimensionPrompt("review-runtime"), "reviewer"],
  ["intent_observer", "TarnWick (Intent Observer)", botText("intent-observer"), "reviewer"],
  ["fanout_synthesizer", "TarnWick (Fan-out Synthesizer)", botText("fanout-synthesizer"), "ask"],
  ["researcher", "Researcher", specialistPersona("researcher"), null, true],
  ["designer", "Designer", specialistPersona("designer"), null, true],
  ["reviewer", "Reviewer", specialistPersona("reviewer"), "reviewer", true],
  ["writer", "Writer", specialistPersona("writer"), null, true],
  ["deployment_planner", "TarnWick (Deployment planner)", botText("deployment-planner"), "complex_coding"],
  ["narrator", "TarnWick (Narrator)", botText("narrator"), "summary"],
];

/**
 * A row that ends after its prompt gets a null pool. The flag is spread in only when set, so other
 * seeds lack the key altogether: the "commit" row yields four fields, the "writer" row five.
 */
export const SYSTEM_BOT_SEEDS: readonly BotSeed[] = rows.map(([slug, name, prompt, pool = null, mentionable]) => ({
  slug,
  name,
  system_prompt: prompt,
  model_pool_slug: pool,
  ...(mentionable && { mentionable }),
}));

/**
 * A Map finds only what was put in, whereas a plain object would also answer to inherited names
 * such as "toString".
 */
const seeds = new Map(SYSTEM_BOT_SEEDS.map((seed) => [seed.slug, seed]));

/**
 * Undefined for an unknown slug, and callers choose what that means: the panel leaves the reviewer
 * out, while the constants below fall back to an empty text or null.
 */
export function getHardcodedSystemBotPrompt(slug: string): string | undefined {
  return seeds.get(slug)?.system_prompt;
}

export function systemBotName(slug: string): string | undefined {
  return seeds.get(slug)?.name;
}

/** The persona of every run that no specialist speaks in. */
export const BOT_PERSONA = getHardcodedSystemBotPrompt("tarnwick") ?? "";

export const LOCAL_MODE_CLASSIFIER_PROMPT = getHardcodedSystemBotPrompt("mode_classifier") ?? null;

/** The specialists that a comment can ask. */
export const MENTIONABLE_SPECIALISTS = SYSTEM_BOT_SEEDS.flatMap(({ slug, name, mentionable }) =>
  mentionable && isForumAgentSlug(slug)
    ? [{ slug, handle: slug.toLowerCase(), name, persona: SPECIALIST_PERSONA_CORES[slug] }]
    : [],
);
