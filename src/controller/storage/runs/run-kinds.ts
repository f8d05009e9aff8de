import { COORDINATOR_BOT } from "#lib/bots/coordination-agents.ts";
import type { RunKind, RunRules } from "#shared/product/run-rules.ts";
import { RUN_RULES } from "#shared/product/run-rules.ts";

/** A worker that a main run dispatched. */
export const WORKER_BOT_SLUG = "implementer";
/** A side question of the person. */
export const CONTEXTUAL_ASK_BOT_SLUG = "contextual-ask";
/** The asides: runs beside a thread's work, outside its history and its queue. */
export const CONCURRENT_ASIDE_BOT_SLUGS = [
  CONTEXTUAL_ASK_BOT_SLUG,
  "comment-model-mention",
  "changes-walkthrough",
] as const;

/** What the runs beside a thread's own are for. All other bots review. */
const KINDS_BESIDE: Readonly<Record<string, RunKind>> = {
  [WORKER_BOT_SLUG]: "sub-agent",
  [CONTEXTUAL_ASK_BOT_SLUG]: "side-question",
  "changes-walkthrough": "side-question",
  "comment-model-mention": "comment-answer",
  goal_verifier: "goal-check",
  commit: "commit-message",
};

/** The condition on a row of `runs` that its kind answers a rule so. */
export function whereRule<Rule extends keyof RunRules>(rule: Rule, ...answers: RunRules[Rule][]): string {
  const kinds = Object.entries<RunRules>(RUN_RULES).filter(([, rules]) => answers.includes(rules[rule]));
  return `purpose IN (${kinds.map(([kind]) => `'${kind}'`).join(", ")})`;
}

/** What the run is for with which a bot takes its turn in a hidden thread of its own. */
export function kindOfTurn(botSlug: string): RunKind {
  return botSlug === COORDINATOR_BOT ? "tarn" : "specialist";
}

export function kindBeside(botSlug: string): RunKind {
  return KINDS_BESIDE[botSlug] ?? "review";
}

const asideSlugs = CONCURRENT_ASIDE_BOT_SLUGS.map((slug) => `'${slug}'`).join(", ");

// Conditions on a row of `runs`.
export const IS_LIVE = "status IN ('queued', 'preparing', 'running')";
export const IS_ENDED = "status IN ('done', 'error', 'cancelled')";
export const IS_ASIDE = `parent_run_id IS NULL AND bot_slug IN (${asideSlugs})`;
export const IS_NO_ASIDE = `ifnull(bot_slug, '') NOT IN (${asideSlugs})`;
/** Sorts runs as they ran, those that wait last: what steers the work at hand overtakes what was sent before. */
export const RUN_ORDER = `ifnull(started_at, iif(${IS_LIVE}, '~', submitted_at))`;
export const LATEST_RUN = `ORDER BY ${RUN_ORDER} DESC, submitted_at DESC, rowid DESC LIMIT 1`;
/** The person's prompts and those that the system writes: what a thread's history and queue consist of. */
export const IS_MAIN_RUN = `parent_run_id IS NULL AND ${IS_NO_ASIDE}`;
/** `IS NOT NULL` says the same, but reads every run: SQLite uses no index for it. */
const HAS_PARENT = "parent_run_id > ''";
export const IS_WORKER = `${HAS_PARENT} AND bot_slug = '${WORKER_BOT_SLUG}'`;
/** A review, a goal check or a commit under a main run. */
export const IS_STAGE = `${HAS_PARENT} AND ifnull(bot_slug, '') <> '${WORKER_BOT_SLUG}'`;
/** A waiting prompt that a working main run took into its turn. */
export const IS_ABSORBED = `${HAS_PARENT} AND status = 'done' AND bot_slug IS NULL`;
