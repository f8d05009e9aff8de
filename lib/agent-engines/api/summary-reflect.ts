/*
 * Shortens a summary that has outgrown its token budget by having it rewritten, up to two times at
 * each of three levels. The values found in the summary at the start are looked for in each
 * rewrite, and those that are lost go into the next request of the same level. The shortest
 * rewrite that keeps them all wins; failing that, the shortest of the others has its lost values
 * put back.
 */
import { estimateTokens } from "#shared/product/token-estimate.ts";
import type { RewriteLevel, RewriteRequest } from "../summary/rewrite-prompt.ts";
import { extractAnchors, missingAnchors, repairAnchors } from "../summary/summary-anchors.ts";

/** How long a summary may become, and how long it is after a rewrite, in estimated tokens. */
export type SummaryBudget = { maxTokens: number; targetTokens: number };

const DEFAULT_SUMMARY_BUDGET: SummaryBudget = { maxTokens: 2_500, targetTokens: 1_500 };
/** A lower limit brings its target down with it. */
const TARGET_SHARE = 0.6;
const LEVELS: readonly RewriteLevel[] = [1, 2, 3];
const ATTEMPTS = 2;

type Environment = Readonly<Record<string, string | undefined>>;

export function resolveSummaryBudget(
  override: Partial<SummaryBudget> = {},
  environment: Environment = process.env,
): SummaryBudget {
  const setting = (name: string) => {
    const value = Number(environment[name]);
    // An unset variable gives NaN, and values below 1 are ignored too, instead of being floored to
    // a limit of 0.
    return Number.isFinite(value) && value >= 1 ? Math.floor(value) : undefined;
  };
  const { maxTokens = setting("TARN_SUMMARY_MAX_TOKENS") ?? DEFAULT_SUMMARY_BUDGET.maxTokens } = override;
  // A limit of 1,000 gives a target of 600; from 2,500 up the target stays at 1,500.
  const usual = Math.min(DEFAULT_SUMMARY_BUDGET.targetTokens, Math.round(TARGET_SHARE * maxTokens));
  const { targetTokens = setting("TARN_SUMMARY_TARGET_TOKENS") ?? usual } = override;
  return { maxTokens, targetTokens: Math.min(targetTokens, maxTokens) };
}

type ReflectOptions = {
  rewrite(request: RewriteRequest): Promise<string>;
  budget?: Partial<SummaryBudget> | undefined;
  onError(reason: string): void;
};

/**
 * Has a summary rewritten that has become too long, without losing the values that still matter. Null when it is short
 * enough, or when no rewrite is of use. Never fails.
 */
export async function reflectSummary(
  summary: string,
  { rewrite, budget, onError }: ReflectOptions,
): Promise<string | null> {
  const { maxTokens, targetTokens } = resolveSummaryBudget(budget);
  const before = estimateTokens(summary);
  if (before <= maxTokens) return null;
  const anchors = extractAnchors(summary);
  const candidates: { text: string; tokens: number; missing: typeof anchors }[] = [];

  levels: for (const level of LEVELS) {
    let missing: string[] = [];
    for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
      let text: string;
      try {
        const request: RewriteRequest = { summary, targetTokens, maxTokens, level };
        text = (await rewrite(missing.length > 0 ? { ...request, missing } : request)).trim();
      } catch (error) {
        // A failed call ends all levels, yet candidates from earlier calls still count below.
        onError(`reflect level ${level}: ${error instanceof Error ? error.message : error}`);
        break levels;
      }
      if (text === "") {
        onError(`reflect level ${level}: empty rewrite`);
        continue;
      }
      const candidate = { text, tokens: estimateTokens(text), missing: missingAnchors(anchors, text) };
      if (candidate.tokens < before) candidates.push(candidate);
      if (candidate.missing.length === 0) {
        // Within the limit it is also shorter than the summary, so it is already a candidate. A
        // complete one that is too long has nothing lost to ask for, so the next level is tried at
        // once.
        if (candidate.tokens <= maxTokens) break levels;
        break;
      }
      missing = candidate.missing.map(({ value }) => value);
    }
  }

  // These may still be over the limit: being shorter than the summary is enough.
  const complete = candidates.filter((candidate) => candidate.missing.length === 0);
  const [best] = (complete.length > 0 ? complete : candidates).toSorted((a, b) => a.tokens - b.tokens);
  if (!best) return null;
  return best.missing.length > 0 ? repairAnchors(best.text, best.missing) : best.text;
}
