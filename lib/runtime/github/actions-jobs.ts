import { ACTIONABLE_JOB_CONCLUSIONS } from "./conclusions.ts";
import type { GithubApi, RepoAccess } from "./github-api.ts";
import { extractLogTail } from "./log-text.ts";
import { filledText, list, numberOrNull, record, textOrNull } from "./reply-fields.ts";

const JOB_LOG_TIMEOUT_MS = 60_000;
/** Much more than anybody is shown, and little for a log. */
const LOG_TAIL_BYTES = 4_194_304;

export type CommitAccess = RepoAccess & { headSha: string };

export type FailedJob = { jobId: number; jobName: string; runName: string | null; conclusion: string | null };

export type JobLogTail = { jobName: string; logTail: string; truncated: boolean };

type WorkflowRun = { id: number; name: string | null };

const runsSchema = record({
  workflow_runs: list(record({ id: numberOrNull, name: filledText, conclusion: textOrNull })),
});
const jobsSchema = record({ jobs: list(record({ id: numberOrNull, name: filledText, conclusion: textOrNull })) });

/** The jobs of GitHub Actions that failed on a commit, as far as `maxJobs` goes. */
export async function listFailedActionsJobs(
  github: GithubApi,
  { maxJobs = 20, ...commit }: CommitAccess & { maxJobs?: number },
): Promise<FailedJob[]> {
  const jobs: FailedJob[] = [];
  for (const run of await listFailedWorkflowRuns(github, commit)) {
    if (jobs.length >= maxJobs) break;
    jobs.push(...(await listFailedJobs(github, { ...commit, run })));
  }
  return jobs.slice(0, maxJobs);
}

/** The ends of the logs of the jobs that failed on a commit. What can't be read is left out. */
export async function fetchFailedJobLogs(
  github: GithubApi,
  { maxJobs, maxLogChars, ...commit }: CommitAccess & { maxJobs: number; maxLogChars: number },
): Promise<JobLogTail[]> {
  const logs: JobLogTail[] = [];
  for (const run of await listFailedWorkflowRuns(github, commit).catch(() => [])) {
    for (const { jobId, jobName } of await listFailedJobs(github, { ...commit, run }).catch(() => [])) {
      if (logs.length >= maxJobs) return logs;
      const log = await fetchJobLogTail(github, { ...commit, jobId });
      const { text: logTail, truncated } = extractLogTail(log ?? "", maxLogChars);
      if (logTail) logs.push({ jobName, logTail, truncated });
    }
  }
  return logs;
}

/** A job's whole log; null when GitHub does not give it. */
export function fetchJobLog(github: GithubApi, job: RepoAccess & { jobId: number }): Promise<string | null> {
  return readLog(github, job, Number.POSITIVE_INFINITY);
}

/** The last megabytes of a job's log; null when GitHub does not give it. */
export function fetchJobLogTail(github: GithubApi, job: RepoAccess & { jobId: number }): Promise<string | null> {
  return readLog(github, job, LOG_TAIL_BYTES);
}

async function listFailedWorkflowRuns(
  github: GithubApi,
  { token, fullName, headSha }: CommitAccess,
): Promise<WorkflowRun[]> {
  const path = `/repos/${fullName}/actions/runs?head_sha=${encodeURIComponent(headSha)}&per_page=20`;
  const reply = await github.ghGetJson({ token, path, stage: "List workflow runs" });
  return runsSchema.parse(reply).workflow_runs.flatMap(({ id, name, conclusion }) =>
    // One without an end can have failed jobs beside those that still work.
    id !== null && (conclusion === null || ACTIONABLE_JOB_CONCLUSIONS.includes(conclusion)) ? [{ id, name }] : [],
  );
}

async function listFailedJobs(
  github: GithubApi,
  { token, fullName, run }: RepoAccess & { run: WorkflowRun },
): Promise<FailedJob[]> {
  const path = `/repos/${fullName}/actions/runs/${run.id}/jobs?per_page=100&filter=latest`;
  const reply = await github.ghGetJson({ token, path, stage: "List workflow jobs" });
  return jobsSchema
    .parse(reply)
    .jobs.flatMap(({ id: jobId, name: jobName, conclusion }) =>
      jobId !== null && jobName !== null && ACTIONABLE_JOB_CONCLUSIONS.includes(conclusion)
        ? [{ jobId, jobName, runName: run.name, conclusion }]
        : [],
    );
}

async function readLog(
  github: GithubApi,
  { token, fullName, jobId }: RepoAccess & { jobId: number },
  maxBytes: number,
): Promise<string | null> {
  try {
    const path = `/repos/${fullName}/actions/jobs/${jobId}/logs`;
    const reply = await github.send(path, { token }, { timeoutMs: JOB_LOG_TIMEOUT_MS });
    return reply.ok ? await lastText(reply, maxBytes) : null;
  } catch {
    // The caller says that there is no log.
    return null;
  }
}

async function lastText({ body }: Response, maxBytes: number): Promise<string> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of body ?? []) {
    pieces.push(piece);
    size += piece.length;
    while (size - pieces[0]!.length >= maxBytes) size -= pieces.shift()!.length;
  }
  return new TextDecoder().decode(Buffer.concat(pieces));
}
