import { appendRepositoryInstructionDiscoveryPrompt } from "#lib/agent-runs/run-sections/repositories.ts";
import { DIMENSION_LENS_MARKER } from "#lib/bots/review-prompts.ts";
import { promptText } from "#lib/prompt-text.ts";
import type { RepoDiff } from "./review-scope.ts";
import { changedDependencyLockfiles, describeReviewScope } from "./review-scope.ts";

const text = (name: string, values?: Readonly<Record<string, string>>) =>
  promptText(`agent-runs/code-review-stage/texts/${name}.md`, values);

const DEEP_REVIEW_PROFILE = text("deep-profile");
const DEEP_REVIEW_USER_PROMPT = text("deep-request");
const ANSWER_FORM = text("answer-form");

/**
 * What the reviewers of a panel are told. Their providers keep the beginning of a prompt, so all of it is the same for
 * each of them, but for the end that names what this one looks for.
 */
export function reviewerPrompts(
  diffs: readonly RepoDiff[],
  dimensionPrompt: string,
): { systemPrompt: string; prompt: string } {
  const [shared = "", lens = ""] = dimensionPrompt.split(DIMENSION_LENS_MARKER);
  return {
    systemPrompt: appendRepositoryInstructionDiscoveryPrompt(`${shared.trim()}\n\n${DEEP_REVIEW_PROFILE}`),
    prompt: [changesToReview(diffs), `${DIMENSION_LENS_MARKER}${lens}`, DEEP_REVIEW_USER_PROMPT].join("\n\n"),
  };
}

function changesToReview(diffs: readonly RepoDiff[]): string {
  const lockfiles = changedDependencyLockfiles(diffs);
  return [
    "Review pass 1 of 1.",
    `Writable repos in this workspace: ${diffs.map(({ repo }) => repo).join(", ")}`,
    `Captured review scope (use these revisions and the full inventory to retrieve any omitted patches):\n${describeReviewScope(diffs)}`,
    ...(lockfiles.length > 0 ? [text("lockfiles", { files: lockfiles.join(", ") })] : []),
    "Diffs to review (one per repo):",
    ...diffs.map(({ repo, diff }) => `Repo: ${repo}\n${fenced(diff)}`),
    ANSWER_FORM,
  ].join("\n\n");
}

/** Changed documents hold fences of their own. */
function fenced(diff: string): string {
  const longest = Math.max(2, ...(diff.match(/`{3,}/g) ?? []).map(({ length }) => length));
  const fence = "`".repeat(longest + 1);
  return `${fence}diff\n${diff}\n${fence}`;
}
