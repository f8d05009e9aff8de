import { z } from "zod";
import type { PullRequest } from "#ipc/delivery.ts";
import { sameRepo } from "#lib/agent-runs/pr-stage/github-full-name.ts";
import { cutText } from "#shared/cut-text.ts";
import { parsedJson } from "#shared/parsed-json.ts";
import { GH_MISSING } from "../base/tool-process.ts";
import type { SeenPullRequest } from "../storage/delivery/delivery-records.ts";
import type { Remote } from "../workspace/git/remote.ts";
import type { GithubCli, GithubCliResult } from "./github-cli.ts";

/** A pull request as GitHub has it now. */
export type GithubPullRequest = SeenPullRequest &
  Pick<PullRequest, "number" | "url"> & {
    headBranch: string | null;
    /** Where that branch lives: the same repository or a fork. */
    headRepo: string | null;
    baseBranch: string | null;
  };

export type Failed = { status: "failed"; message: string };

const PR_FIELDS =
  "number,url,title,state,isDraft,headRefOid,headRefName,baseRefName,headRepositoryOwner,headRepository,mergedAt,closedAt";
const PR_URL = /https:\/\/github\.com\/[^/\s]+\/[^/\s]+\/pull\/(\d+)/;
const DETAIL_LENGTH = 600;
/** What did not happen yet has a time long before that. */
const FIRST_TIME = Date.parse("2000-01-01T00:00:00Z");

const text = z.string().min(1).nullable().catch(null);
const time = z
  .string()
  .transform((value) => new Date(value))
  .refine((date) => date.getTime() > FIRST_TIME)
  .transform((date) => date.toISOString())
  .nullable()
  .catch(null);

/** What GitHub tells of every pull request, however it is asked. */
export const seenFieldsSchema = z.object({
  title: text,
  state: z
    .string()
    .toLowerCase()
    .pipe(z.enum(["open", "closed", "merged"])),
  isDraft: z.boolean().catch(false),
  headRefOid: z
    .string()
    .regex(/^[0-9a-f]{40,64}$/)
    .nullable()
    .catch(null),
  mergedAt: time,
  closedAt: time,
});

export function toSeen(fields: z.infer<typeof seenFieldsSchema>): SeenPullRequest {
  const { title, state, isDraft, headRefOid, mergedAt, closedAt } = fields;
  return { title: title ?? "", status: state, draft: isDraft, headSha: headRefOid, mergedAt, closedAt };
}

/** Whether windows show something else by what GitHub says now. */
export function isNews(seen: SeenPullRequest, known: Omit<SeenPullRequest, "mergedAt" | "closedAt">): boolean {
  return (
    seen.status !== known.status ||
    seen.draft !== known.draft ||
    seen.title !== known.title ||
    (seen.headSha ?? known.headSha) !== known.headSha
  );
}

/** For a moment after a push GitHub still tells the head before it: of two of these commits, the latest first, the later counts. */
export function laterHead(
  commits: readonly { sha: string }[],
  told: string | null,
  known: string | null,
): string | null {
  const latestFirst: (string | null)[] = commits.map(({ sha }) => sha);
  const knownAt = latestFirst.indexOf(known);
  return told === null || (knownAt !== -1 && latestFirst.indexOf(told) > knownAt) ? known : told;
}

const pullRequestSchema = seenFieldsSchema
  .extend({
    number: z.int().min(1),
    url: z.string().regex(PR_URL),
    headRefName: text,
    baseRefName: text,
    headRepositoryOwner: z.object({ login: text }).nullable().catch(null),
    headRepository: z.object({ name: text }).nullable().catch(null),
  })
  .transform((fields): GithubPullRequest => {
    const { number, url, headRefName, baseRefName, headRepositoryOwner, headRepository } = fields;
    const [owner, name] = [headRepositoryOwner?.login, headRepository?.name];
    return {
      ...toSeen(fields),
      number,
      url: PR_URL.exec(url)![0],
      headBranch: headRefName,
      headRepo: owner && name ? `${owner}/${name}` : null,
      baseBranch: baseRefName,
    };
  });

/** Null when GitHub could not be asked, or gave something else. */
export async function viewPullRequest(
  gh: GithubCli,
  { repo, number }: { repo: string; number: number },
): Promise<GithubPullRequest | null> {
  const answer = await gh(["pr", "view", String(number), "--repo", repo, "--json", PR_FIELDS]);
  return answer?.exitCode === 0 ? toPullRequest(parsedJson(answer.stdout)) : null;
}

/** The open pull request from a branch that was pushed to `headRepo`; null when there is none. */
export async function findOpenPullRequest(
  gh: GithubCli,
  { repo, headRepo, branch }: { repo: string; headRepo: string; branch: string },
): Promise<GithubPullRequest | null | Failed> {
  const answer = await gh(["pr", "list", "--repo", repo, "--head", branch, "--state", "open", "--json", PR_FIELDS]);
  if (!answer) return failed(GH_MISSING);
  const lookUp = `Could not look up pull requests on ${repo}`;
  if (answer.exitCode !== 0) return failed(`${lookUp}: ${detail(answer)}`);
  const list = parsedJson(answer.stdout);
  if (!Array.isArray(list)) return failed(`${lookUp}: GitHub CLI answered with something else.`);
  const found = list
    .map(toPullRequest)
    .find((pull) => pull?.status === "open" && pull.headBranch === branch && sameRepo(pull.headRepo, headRepo));
  return found ?? null;
}

export type NewPullRequest = { repo: string; base: string; head: string; title: string; body: string; draft: boolean };

/** Opens a pull request, or finds that there is one already. */
export async function createPullRequest(
  gh: GithubCli,
  { repo, base, head, title, body, draft }: NewPullRequest,
): Promise<{ status: "created" | "existing"; number: number; url: string } | Failed> {
  const what = ["--base", base, "--head", head, "--title", title, "--body", body];
  const answer = await gh(["pr", "create", "--repo", repo, ...what, ...(draft ? ["--draft"] : [])]);
  if (!answer) return failed(GH_MISSING);
  const created = answer.exitCode === 0 && PR_URL.exec(answer.stdout);
  if (created) return { status: "created", url: created[0], number: Number(created[1]) };
  const existing = /already exists/i.test(answer.stderr) && PR_URL.exec(answer.stderr);
  if (existing) return { status: "existing", url: existing[0], number: Number(existing[1]) };
  return failed(`Could not open a pull request on ${repo}: ${detail(answer)}`);
}

/** What a new pull request calls the branch that was pushed: that of a fork goes by its owner, too. */
export function pullRequestHead({ github, githubPush }: Remote, branch: string): string {
  return githubPush === null || sameRepo(githubPush, github) ? branch : `${githubPush.split("/")[0]}:${branch}`;
}

function toPullRequest(value: unknown): GithubPullRequest | null {
  return pullRequestSchema.safeParse(value).data ?? null;
}

function failed(message: string): Failed {
  return { status: "failed", message };
}

function detail({ stderr, stdout }: NonNullable<GithubCliResult>): string {
  return cutText((stderr || stdout).trim().replace(/\n{2,}/g, "\n"), DETAIL_LENGTH) || "GitHub CLI gave no reason.";
}
