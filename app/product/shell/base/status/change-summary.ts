/*
 * Turns the figures of a thread summary into text for a person. The long form collects optional
 * sentences, drops the empty ones and joins the rest; it takes its closing sentence from the
 * follow-up check, which can also be used alone for its flags. The uncommitted text stands by
 * itself and has its own wording. Nothing here changes the thread.
 */
import { counted, numberText } from "../figure-texts.ts";
import type { ThreadSummary } from "../thread-summary.ts";

type SummaryOptions = {
  /** Where the thread stands, said first. */
  status?: string | undefined;
  /** False leaves its pull requests out. */
  prs?: boolean | undefined;
  commits?: boolean | undefined;
};

/** What a thread has changed so far, in sentences. */
export function changeSummary(thread: ThreadSummary, { status, prs = true, commits = true }: SummaryOptions = {}) {
  const { commitCount, filesChanged, additions, deletions, uncommitted } = thread;
  // One figure other than zero brings in all three parts, zeros included: 2 files, 1 addition and
  // 0 deletions read "2 files changed, 1 line added, 0 removed".
  const counts = [
    commits && commitCount > 0 && counted(commitCount, "commit"),
    ...(filesChanged || additions || deletions
      ? [
          `${counted(filesChanged, "file")} changed`,
          `${counted(additions, "line")} added`,
          `${numberText(deletions)} removed`,
        ]
      : []),
  ];
  // This is the reading order. Parts that do not apply are undefined, null or empty and are
  // filtered out before the full stop is added, so a part must not end with one itself, and a
  // thread without any gives an empty text.
  const sentences = [
    status,
    ...pullRequestTexts(thread, prs),
    counts.filter(Boolean).join(", "),
    uncommitted &&
      `Uncommitted changes${uncommitted.filesChanged ? ` in ${counted(uncommitted.filesChanged, "file")}` : ""}`,
    mergedFollowupSummary(thread)?.description ?? (thread.projectMerge && "Merged to main"),
  ];
  return sentences
    .filter(Boolean)
    .map((sentence) => `${sentence}.`)
    .join(" ");
}

/** What a thread's workspace holds beside its commits. */
export function uncommittedSummary(uncommitted: ThreadSummary["uncommitted"]): string {
  if (!uncommitted) return "Uncommitted changes";
  const { repoCount, filesChanged, additions, deletions, fromReap } = uncommitted;
  // One repository goes unmentioned; the count is told when the work is spread.
  const repositories = repoCount === 1 ? "" : ` across ${repoCount} repos`;
  const summary =
    filesChanged > 0
      ? `Uncommitted: ${counted(filesChanged, "file")}${repositories} · +${additions} −${deletions}`
      : `Uncommitted: changes${repositories}`;
  if (!fromReap) return summary;
  return `${summary}\nThe sandbox was reclaimed with this work uncommitted — it comes back when the thread wakes.`;
}

/** What came after a thread's work was merged, or null when nothing did. */
export function mergedFollowupSummary({
  prs,
  prStatus,
  projectMerge,
  hasPostMergeActivity,
  uncommitted,
}: ThreadSummary) {
  const merged = prs.filter(({ status }) => status === "merged");
  // The single status counts when the list is empty; otherwise the list decides.
  const isSingleMerged = prs.length === 0 && prStatus === "merged";
  const isPullRequestMerged = merged.length > 0 || isSingleMerged;
  if (!isPullRequestMerged && !projectMerge) return null;

  // Each kind of merge has its own sign of later commits, and one is enough.
  // `hasPostMergeActivity` is read for the single pull request alone, since listed ones carry
  // their own flag.
  const newerCommits =
    Boolean(projectMerge?.hasNewerCommits) ||
    merged.some(({ hasNewerCommits }) => hasNewerCommits) ||
    (isSingleMerged && hasPostMergeActivity);
  const followups = [newerCommits && "newer commits", uncommitted && "uncommitted changes"].filter(Boolean);
  if (followups.length === 0) return null;
  // A merged pull request takes precedence in the wording when the thread was merged into the
  // project as well.
  const description = `${isPullRequestMerged ? "Pull request merged" : "Merged to main"}, then ${followups.join(" and ")} were added that are not merged yet`;
  return { newerCommits, uncommitted: uncommitted !== null, description };
}

function pullRequestTexts({ prs, prStatus, prNumber, prNeedsUpdate }: ThreadSummary, wanted: boolean): string[] {
  if (prs.length === 0) return prStatus ? [`PR #${prNumber} ${pullRequestLabel(prStatus, prNeedsUpdate)}`] : [];
  return wanted ? prs.map(({ status, hasNewerCommits }) => `PR ${pullRequestLabel(status, hasNewerCommits)}`) : [];
}

function pullRequestLabel(status: NonNullable<ThreadSummary["prStatus"]>, needsUpdate: boolean): string {
  // Needing an update matters while the request is open; a merged or closed one keeps its status
  // as the label.
  return status === "open" && needsUpdate ? "needs update" : status;
}
