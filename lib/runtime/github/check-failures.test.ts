/*
 * Checks how failed checks and job logs are fetched, trimmed and told, from GitHub's replies to
 * the final text. Some tests go through the fetching functions against a test server; the
 * formatter and the log trimming are also called directly, with limits small enough to force cuts.
 * The server that failedCommit sets up ties its replies together by id: a job's id is its place
 * among the given jobs, counted from 1.
 */
import { expect, test } from "vitest";
import { githubServer } from "#test/github-server.ts";
import type { CheckFailure } from "./check-failure-text.ts";
import { formatCheckFailureContext } from "./check-failure-text.ts";
import { fetchCheckFailureContext } from "./check-failures.ts";
import { readJobLog } from "./job-log.ts";
import { extractLogTail } from "./log-text.ts";

const commit = { token: "t", fullName: "o/r", headSha: "abc" };
/**
 * Stands before log lines as a time with a space after it. The expected tails lack it, so reading
 * a log has to strip it.
 */
const time = "2027-01-01T10:00:00.1234567Z ";

/** A commit on which these checks failed, and the jobs with these logs. */
async function failedCommit(commit: { checks?: string[]; jobs: Record<string, string>; statuses?: object[] }) {
  const { checks = [], jobs, statuses = [] } = commit;
  const failed = (name: string, index: number) => ({ id: index + 1, name, conclusion: "failure", output: null });
  const { github } = await githubServer(({ path }) => {
    if (path.includes("/commits/abc/check-runs?")) return { body: { check_runs: checks.map(failed) } };
    if (path.includes("/commits/abc/status?")) return { body: { statuses } };
    if (path.includes("/annotations?")) return { body: [{ path: "a.ts", start_line: 3, message: "No hat." }] };
    // Run 7 passed and run 8 failed. Jobs are served for run 8 alone, so jobs asked of the run
    // that passed would not be found.
    if (path.includes("/actions/runs?head_sha=abc&"))
      return { body: { workflow_runs: [{ ...failed("CI", 6), conclusion: "success" }, failed("CI", 7)] } };
    if (path.includes("/actions/runs/8/jobs?")) return { body: { jobs: Object.keys(jobs).map(failed) } };
    // A log is answered with a redirect first, and the path it leads to gives the text. Job 2 is
    // the second value of the given jobs.
    const [, id, isLog] = /\/jobs\/(\d+)(\/logs)?$/.exec(path) ?? [];
    if (isLog) return { status: 302, headers: { location: `/jobs/${id}` } };
    return id ? { body: Object.values(jobs)[Number(id) - 1] } : undefined;
  });
  return github;
}

// Deploy has no job of its name and takes the log of ship, which is left over once BUILD has found
// build regardless of case. Six failed checks against the default of five leave one that is only
// counted.
test("each failed check is told with what it says and its own log", async () => {
  const github = await failedCommit({
    checks: ["Deploy", "BUILD", "c", "d", "e", "f"],
    jobs: { build: `\uFEFF${time}\u001B[31mno hats\u001B[0m  \n${time}##[error]exit 1\n`, ship: "no shoes" },
  });
  const { failedCount, failures, text, truncated } = await fetchCheckFailureContext(github, commit);
  expect([failedCount, truncated]).toEqual([6, true]);
  // The byte order mark, the times, the colour codes and the spaces at the line's end are gone.
  expect(failures.map(({ logTail }) => logTail)).toEqual(["no shoes", "no hats\n##[error]exit 1", null, null, null]);
  expect(text).toContain("### Failing check: BUILD (failure)\n#### Annotations\n- a.ts:3: No hat.\n#### Job log");
  expect(text).toMatch(/…and 1 more failing check\(s\)\.$/);
});

test("what other services report of a commit is told with its reason", async () => {
  const statuses = [
    { context: "deploy", state: "success", description: "Fine" },
    { context: "outside/ci", state: "error", description: "2 tests failed", target_url: "https://ci.example/7" },
  ];
  const { failedCount, text } = await fetchCheckFailureContext(await failedCommit({ jobs: {}, statuses }), commit);
  expect(failedCount).toBe(1);
  expect(text).toBe(
    "### Failing check: outside/ci (error)\n2 tests failed\n[Open check details](https://ci.example/7)",
  );
});

// The same body answers the request for statuses, where it has no such list and counts as none.
// One check of 120 was listed, so the count of zero has to come with truncated set.
test("checks that GitHub does not list at once are not said to be fine", async () => {
  const { github } = await githubServer(() => ({
    body: { total_count: 120, check_runs: [{ id: 1, name: "a", conclusion: "success" }] },
  }));
  const { failedCount, text, truncated } = await fetchCheckFailureContext(github, commit);
  expect([failedCount, truncated]).toEqual([0, true]);
  expect(text).toContain("were not read");
});

test("a log ends where it tells of the last error", () => {
  const lines = Array.from({ length: 100 }, (_, index) => `line ${index}`);
  expect(extractLogTail(lines.join("\n"), 5_000)).toEqual({ text: lines.join("\n"), truncated: false });
  // The cut falls between lines: the last two take 15 characters, and a third would make 23.
  expect(extractLogTail(lines.join("\n"), 20).text).toBe("…[earlier log truncated]\nline 98\nline 99");
  // The error line takes 11 of the 18 characters, and the line before it would make 19. The 49
  // lines after it have 7 characters and a line break each, which makes the 392.
  expect(extractLogTail(lines.with(50, "##[error]50").join("\n"), 18).text).toBe(
    "…[earlier log truncated]\n##[error]50\n…[392 chars of later CI steps / teardown after the error omitted]",
  );
});

// Each log has 1012 characters, so the two together pass even the largest limit. At 5 the closing
// mark alone is longer than the limit, which is why the length is compared with the larger of the
// two.
test.each([2_000, 700, 400, 50, 5])("what failed checks say fits %i characters", (maxChars) => {
  const failure = (name: string): CheckFailure => ({
    name,
    conclusion: "failure",
    detailsUrl: null,
    summary: null,
    annotations: [],
    logTail: `${name.repeat(1_000)}\n\`\`\`\`\n${name} ends`,
    logTruncated: false,
  });
  const { text, truncated } = formatCheckFailureContext([failure("a"), failure("b")], { totalFailed: 2, maxChars });
  expect(truncated).toBe(true);
  expect(text.length).toBeLessThanOrEqual(Math.max(maxChars, "\n…[truncated]".length));
  expect(text).toMatch(/…\[truncated\]$/);
  // The first log is the last to go, and nothing in it ends its fence.
  if (maxChars >= 400) expect(text).toMatch(/`{5}text\n…\[log truncated\]\na*\n`{4}\na ends\n`{5}\n/);
});

test("a failed job is read or searched, or else the agent hears which there are", async () => {
  const log = Array.from({ length: 20 }, (_, index) => `line ${index + 1}`).join("\n");
  const github = await failedCommit({ jobs: { build: log, test: `${"a".repeat(40)}!` } });
  const read = (request: object) => readJobLog(github, commit, request);
  expect(await read({})).toMatchObject({
    mode: "list",
    job: null,
    note: "Multiple failed jobs — pass `job` (name or id) to read one: build (id 1), test (id 2).",
  });
  expect(await read({ job: "lint" })).toMatchObject({
    note: expect.stringContaining('No failed job matching "lint".'),
  });
  expect(await read({ job: "1" })).toMatchObject({ mode: "read", job: { jobName: "build" }, text: log });
  expect(await read({ job: "BUILD", pattern: "LINE 1[04]$", context: 2 })).toMatchObject({
    mode: "grep",
    totalMatches: 2,
    truncated: false,
    blocks: [expect.stringMatching(/^8: line 8\n.*\n16: line 16$/s)],
  });
  // The total still counts all 20 matches when one is shown, and truncated tells of the
  // difference.
  expect(await read({ job: "build", pattern: "line", maxMatches: 1, context: 0 })).toMatchObject({
    blocks: ["1: line 1"],
    totalMatches: 20,
    truncated: true,
  });
  await expect(read({ job: "build", pattern: "(" })).rejects.toThrow("Invalid regular expression: (");
  // The letters can be split among the nested repeats in a number of ways that doubles with each
  // letter, and the sign at the end makes every one fail. The search has to be stopped from
  // outside.
  await expect(read({ job: "test", pattern: "(a+)+$" })).rejects.toThrow("took too long");
});

// A 403 turns into a refusal in plain words, while a 500 keeps the error of the request. Both
// reject, where an empty list of jobs would read as if nothing had failed.
test.each([
  [403, "GitHub denied Actions job-log access"],
  [500, "List workflow runs failed (500"],
])("logs that GitHub answers with %i are not taken for none", async (status, message) => {
  const { github } = await githubServer(() => ({ status }));
  await expect(readJobLog(github, commit, {})).rejects.toThrow(message);
});
