/*
 * Answers a request about the logs of failed jobs in one of three ways. The failed jobs of the
 * commit are listed first, and one is chosen by name, by id or because it is the only one. Without
 * a clear choice the answer is the list with a note; otherwise it is the end of the log, or the
 * matches when a pattern is given. Problems that the agent can be told about are thrown as
 * GithubRefusal, while other errors pass through.
 */
import type { CommitAccess, FailedJob } from "./actions-jobs.ts";
import { fetchJobLog, fetchJobLogTail, listFailedActionsJobs } from "./actions-jobs.ts";
import type { GithubApi } from "./github-api.ts";
import { GithubRefusal } from "./github-refusal.ts";
import { cleanLog, extractLogTail } from "./log-text.ts";
import { PullRequestError } from "./pull-request-error.ts";
import type { LogMatches, LogSearchLimits } from "./search-log.ts";
import { searchLog } from "./search-log.ts";

const MAX_CHARS = 8_000;

export type JobLogRequest = LogSearchLimits & {
  /** The job's name or id; needed when several failed. */
  job?: string | undefined;
  /**
   * A blank pattern counts as none, so the log is read and not searched.
   */
  pattern?: string | undefined;
};

/**
 * The mode decides which other fields there are. The job is null in list mode alone, and the
 * failed jobs come along in every mode.
 */
export type JobLogAnswer = { jobs: FailedJob[]; job: FailedJob | null; truncated: boolean } & (
  | { mode: "list"; note: string }
  | ({ mode: "grep" } & LogMatches)
  | { mode: "read"; text: string }
);

/** Reads or searches the log of one failed job, or lists them where it is not clear which one is meant. */
export async function readJobLog(
  github: GithubApi,
  { token, fullName, headSha }: CommitAccess,
  { job: wanted, pattern, maxChars = MAX_CHARS, ...limits }: JobLogRequest,
): Promise<JobLogAnswer> {
  // A 403 alone becomes a refusal. Other errors go on unchanged, so a failed listing does not look
  // like a commit without failed jobs.
  const jobs = await listFailedActionsJobs(github, { token, fullName, headSha }).catch((error) => {
    if (!(error instanceof PullRequestError) || error.statusCode !== 403) throw error;
    throw new GithubRefusal(
      "actions_forbidden",
      "GitHub denied Actions job-log access with the available credentials.",
    );
  });
  // A string is the reason why no job was chosen, and it becomes the note of the list.
  const job = choose(jobs, wanted?.trim());
  if (typeof job === "string") return { jobs, job: null, truncated: false, mode: "list", note: job };

  const { jobId, jobName } = job;
  const access = { token, fullName, jobId };
  if (!pattern?.trim()) {
    const log = await fetchJobLogTail(github, access);
    if (log === null) throw unavailable(jobName);
    return { jobs, job, mode: "read", ...extractLogTail(log, maxChars) };
  }
  // Comes before the download, so a pattern that is not valid costs no request for the log.
  const expression = compile(pattern);
  const log = await fetchJobLog(github, access);
  if (log === null) throw unavailable(jobName);
  // A result that is missing means the search took too long, which is different from a search
  // without matches.
  const found = await searchLog(cleanLog(log), expression, { ...limits, maxChars });
  if (found) return { jobs, job, mode: "grep", ...found };
  throw new GithubRefusal(
    "invalid_pattern",
    `Searching took too long with this pattern. Use a simpler one: ${pattern}`,
  );
}

/** The job that is meant, or why there is none. */
function choose(jobs: readonly FailedJob[], wanted: string | undefined): FailedJob | string {
  const entries = jobs.map(({ jobId, jobName }) => `${jobName} (id ${jobId})`).join(", ");
  const [only] = jobs;
  if (!only) return "No failed GitHub Actions jobs at this commit.";
  // A name of nothing but blanks arrives here empty and counts as not given. Where jobs share a
  // name the first one is taken, and the others can be reached by id.
  if (wanted) {
    const isWanted = ({ jobId, jobName }: FailedJob) =>
      String(jobId) === wanted || jobName.toLowerCase() === wanted.toLowerCase();
    return jobs.find(isWanted) ?? `No failed job matching "${wanted}". Failed jobs: ${entries}.`;
  }
  return jobs.length === 1 ? only : `Multiple failed jobs — pass \`job\` (name or id) to read one: ${entries}.`;
}

function compile(pattern: string): RegExp {
  try {
    return new RegExp(pattern, "i");
  } catch {
    throw new GithubRefusal("invalid_pattern", `Invalid regular expression: ${pattern}`);
  }
}

function unavailable(jobName: string): GithubRefusal {
  return new GithubRefusal("log_unavailable", `Could not download the log for job "${jobName}".`);
}
