/*
 * Gathers what GitHub reports of a commit's failed checks and has it formatted for an agent. Check
 * runs and commit statuses are requested together; failed runs get their annotations, then their
 * job logs, and failed statuses fill the places that are left. The failure objects are shared
 * between these steps: the logs are written into them in place, so that must be done before the
 * text is made. The count covers all failures that were listed, while the details stop at maxRuns.
 */
import type { CommitAccess } from "./actions-jobs.ts";
import { fetchFailedJobLogs } from "./actions-jobs.ts";
import type { Annotation, CheckFailure } from "./check-failure-text.ts";
import { formatCheckFailureContext } from "./check-failure-text.ts";
import { ACTIONABLE_CHECK_CONCLUSIONS } from "./conclusions.ts";
import type { GithubApi, RepoAccess } from "./github-api.ts";
import { filledText, list, number, numberOrNull, record, text, textOrNull } from "./reply-fields.ts";

/**
 * The limit for one log. Five logs of this length come to 17500 characters, far over the default
 * of 6000 for the whole text, so the formatter may shorten them again.
 */
const MAX_LOG_CHARS = 3_500;

export type CheckFailureLimits = {
  maxRuns?: number | undefined;
  maxAnnotationsPerRun?: number | undefined;
  maxChars?: number | undefined;
};

export type CheckFailureContext = {
  headSha: string;
  /** How many checks failed; only the first of them are told in detail. */
  failedCount: number;
  failures: CheckFailure[];
  /**
   * Empty when nothing failed and the list of checks was complete.
   */
  text: string;
  /**
   * Also true when nothing failed among the listed checks but GitHub counts more than it listed.
   */
  truncated: boolean;
};

const checkRunsSchema = record({
  total_count: number,
  check_runs: list(
    record({
      id: numberOrNull,
      name: filledText,
      conclusion: textOrNull,
      details_url: filledText,
      html_url: filledText,
      output: record({ title: text, summary: text }),
    }),
  ),
});
const statusesSchema = record({
  statuses: list(record({ context: filledText, state: text, description: text, target_url: filledText })),
});
const annotationsSchema = list(record({ path: text, start_line: numberOrNull, title: filledText, message: text }));

/** Which checks failed on a commit and why, as an agent reads it. Fails when GitHub does not list the checks. */
export async function fetchCheckFailureContext(
  github: GithubApi,
  { maxRuns = 5, maxAnnotationsPerRun = 20, maxChars = 6_000, ...commit }: CommitAccess & CheckFailureLimits,
): Promise<CheckFailureContext> {
  const { token, fullName, headSha } = commit;
  const path = `/repos/${fullName}/commits/${encodeURIComponent(headSha)}/check-runs?per_page=100`;
  // If either request fails, the whole call rejects, so a list that could not be read is not taken
  // for one without failures.
  const [reply, statuses] = await Promise.all([
    github.ghGetJson({ token, path, stage: "List check runs" }),
    listFailedStatuses(github, commit),
  ]);
  const { check_runs, total_count: total } = checkRunsSchema.parse(reply);
  const failed = check_runs.filter(({ conclusion }) => ACTIONABLE_CHECK_CONCLUSIONS.includes(conclusion));
  if (failed.length + statuses.length === 0) {
    // One page holds up to 100 checks. With 120 on the commit, 20 stay unread, and the text has to
    // say so.
    const truncated = total > check_runs.length;
    const text = truncated ? `None of the first ${check_runs.length} checks failed. The other ones were not read.` : "";
    return { headSha, failedCount: 0, failures: [], text, truncated };
  }

  const failures: CheckFailure[] = [];
  // Annotations are requested for one check after the other, and just for those told in detail. A
  // check without an id gets none, as the path needs it.
  for (const { id, name, conclusion, details_url, html_url, output } of failed.slice(0, maxRuns)) {
    failures.push({
      name: name ?? "(unnamed check)",
      conclusion: conclusion ?? "failure",
      detailsUrl: details_url ?? html_url,
      summary: [output.title, output.summary].filter(Boolean).join("\n").trim() || null,
      annotations: id === null ? [] : await listAnnotations(github, { ...commit, id, maxAnnotationsPerRun }),
      logTail: null,
      logTruncated: false,
    });
  }
  // Has to come before the statuses are added. They have no job log, yet the pass for logs left
  // over would give them one.
  await addJobLogs(github, commit, failures);
  // With 4 failed runs, 3 failed statuses and a maxRuns of 5, one status gets in. The total of 7
  // then lets the text tell of 2 more.
  failures.push(...statuses.slice(0, maxRuns - failures.length));
  const totalFailed = failed.length + statuses.length;
  return {
    headSha,
    failedCount: totalFailed,
    failures,
    ...formatCheckFailureContext(failures, { totalFailed, maxChars }),
  };
}

/** What services outside of GitHub's own checks report. They have no log there, but say in a line what is wrong. */
async function listFailedStatuses(
  github: GithubApi,
  { token, fullName, headSha }: CommitAccess,
): Promise<CheckFailure[]> {
  const path = `/repos/${fullName}/commits/${encodeURIComponent(headSha)}/status?per_page=100`;
  const { statuses } = statusesSchema.parse(await github.ghGetJson({ token, path, stage: "List commit statuses" }));
  return statuses
    .filter(({ state }) => state === "failure" || state === "error")
    .map(({ context, description, state, target_url: detailsUrl }) => ({
      name: context ?? "(unnamed check)",
      conclusion: state,
      detailsUrl,
      summary: description || null,
      annotations: [],
      logTail: null,
      logTruncated: false,
    }));
}

/** The checks help without them. */
async function listAnnotations(
  github: GithubApi,
  { token, fullName, id, maxAnnotationsPerRun }: RepoAccess & { id: number; maxAnnotationsPerRun: number },
): Promise<Annotation[]> {
  const path = `/repos/${fullName}/check-runs/${id}/annotations?per_page=${maxAnnotationsPerRun}`;
  // A failed request goes on as null here and does not reject, unlike those for checks and
  // statuses.
  const reply = await github.ghGetJson({ token, path, stage: "List annotations" }).catch(() => null);
  return annotationsSchema
    .parse(reply)
    .slice(0, maxAnnotationsPerRun)
    .map(({ path, start_line: startLine, title, message }) => ({ path, startLine, title, message }));
}

/** Gives each failure the log of the job with its name. A job of another name belongs to one of those left over. */
async function addJobLogs(github: GithubApi, commit: CommitAccess, failures: CheckFailure[]): Promise<void> {
  // Asks for no more jobs than there are failures to give logs to.
  const logs = await fetchFailedJobLogs(github, { ...commit, maxJobs: failures.length, maxLogChars: MAX_LOG_CHARS });
  const unused = new Set(logs);
  const give = (failure: CheckFailure, log: (typeof logs)[number] | undefined) => {
    if (!log) return;
    failure.logTail = log.logTail;
    failure.logTruncated = log.truncated;
    unused.delete(log);
  };
  // Searches all logs, used or not, so two checks of one name get the same log. Where several jobs
  // share the name, the last in the list counts.
  for (const failure of failures)
    give(
      failure,
      logs.findLast(({ jobName }) => jobName.toLowerCase() === failure.name.toLowerCase()),
    );
  // Must follow the loop above, or a check without a job of its name could take the log that a
  // later check matches by name. When none is left, give receives undefined and changes nothing.
  for (const failure of failures) if (failure.logTail === null) give(failure, [...unused][0]);
}
