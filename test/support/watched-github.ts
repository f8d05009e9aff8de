/*
 * Answers GraphQL and REST requests about one pull request from a single mutable object, pull.
 * Answers are built anew for each request, so whatever a test changes in pull shows in the next
 * one. For GraphQL, item shapes reviews and comments, rollup sums up the checks and pullRequest
 * joins them, while graphql picks the reply by the names of the query's variables and not by its
 * text. addPullRequest puts the same pull request into a Delivery store.
 */
import type { Delivery } from "../../src/controller/storage/delivery/delivery.ts";
import { githubServer } from "./github-server.ts";

type Person = { login: string; association: string; type?: string };
/**
 * Times are in milliseconds since the epoch. A comment with at 1000 and sentAt 5000 is created at
 * second 1 and submitted at second 5; without sentAt both are the same.
 */
type Comment = {
  id: number;
  by: Person;
  body: string;
  at: number;
  replyTo?: number;
  state?: string;
  sentAt?: number;
  path?: string;
  line?: number;
};
type Review = Comment & { state: string };
/**
 * A null conclusion means that the check is still running. Conclusions are kept in lower case, as
 * REST gives them, and rollup turns them to upper case for GraphQL.
 */
type Check = { name: string; conclusion: string | null; log?: string };

export const ADA = { login: "ada", association: "OWNER" };
export const MEMBER = { login: "grace", association: "MEMBER" };
export const STRANGER = { login: "mallory", association: "NONE" };

/** Puts that pull request on record as the thread's. */
export function addPullRequest(delivery: Delivery, threadId: string): void {
  delivery.upsertPullRequest(threadId, {
    repoFullName: "shop/hats",
    headRepoFullName: "shop/hats",
    headBranch: "tarn/hats",
    baseBranch: "main",
    number: 1,
    url: "https://github.com/shop/hats/pull/1",
    title: "Add hats",
    draft: false,
    headSha: null,
  });
}

/** Stands in for GitHub with one open pull request, shop/hats#1, on which tests let things happen. */
export async function watchedGithub() {
  const pull = {
    state: "OPEN",
    title: "Add hats",
    head: "a".repeat(40),
    mergeable: "MERGEABLE",
    mergedAt: null as string | null,
    reviews: [] as Review[],
    /** Each in a thread of its own, unless it replies. */
    comments: [] as Comment[],
    checks: [] as Check[],
    decision: null as string | null,
    remaining: 4_000,
    /** How often GitHub answers with an error from now on. */
    stumbles: 0,
  };

  const item = ({
    at,
    body,
    by,
    id,
    line = null,
    path = null,
    sentAt = at,
    state,
  }: Omit<Comment, "line" | "path"> & {
    line?: number | null;
    path?: string | null;
  }) => ({
    databaseId: id,
    line,
    path,
    state: state ?? "SUBMITTED",
    body,
    url: `https://github.com/shop/hats/pull/1#r${id}`,
    createdAt: new Date(at).toISOString(),
    submittedAt: new Date(sentAt).toISOString(),
    pullRequestReview: { submittedAt: new Date(sentAt).toISOString() },
    author: { __typename: by.type ?? "User", login: by.login },
    authorAssociation: by.association,
  });
  const rollup = () => {
    const isFailing = pull.checks.some(({ conclusion }) => conclusion === "failure");
    const isPending = pull.checks.some(({ conclusion }) => conclusion === null);
    const contexts = pull.checks.map(({ conclusion, name }) => ({
      __typename: "CheckRun",
      name,
      conclusion: conclusion?.toUpperCase() ?? null,
    }));
    // Failure outranks pending: one failed check beside one that still runs gives FAILURE. With no
    // checks at all the rollup is null, not SUCCESS.
    const state = isFailing ? "FAILURE" : isPending ? "PENDING" : "SUCCESS";
    return pull.checks.length > 0 ? { state, contexts: { nodes: contexts } } : null;
  };
  const pullRequest = () => {
    const { checks, comments, head, mergeable, mergedAt, reviews, state, title } = pull;
    // Only comments without replyTo open a thread. A reply is found by the id of the thread's
    // first comment, so it must name that one and not another reply.
    const threads = comments.filter(({ replyTo }) => replyTo === undefined);
    // Here updatedAt is a text made from the comments and the numbers of reviews and checks, not a
    // date. It differs as soon as one is added, without a clock.
    return {
      number: 1,
      state,
      title,
      isDraft: false,
      headRefOid: head,
      updatedAt: JSON.stringify([comments, reviews.length, checks.length]),
      mergedAt,
      closedAt: mergedAt,
      url: "https://github.com/shop/hats/pull/1",
      mergeable,
      reviews: { totalCount: reviews.length, nodes: reviews.map(item) },
      reviewThreads: {
        totalCount: threads.length,
        nodes: threads.map((first) => ({
          isResolved: false,
          comments: {
            nodes: [first, ...comments.filter(({ replyTo }) => replyTo === first.id)].map((comment) => ({
              ...item(comment),
              replyTo: comment.replyTo === undefined ? null : { databaseId: comment.replyTo },
            })),
          },
        })),
      },
      commits: { nodes: [{ commit: { oid: head, statusCheckRollup: rollup() } }] },
    };
  };
  const graphql = (variables: Record<string, unknown>) => {
    const rateLimit = { remaining: pull.remaining, resetAt: "2027-01-01T01:00:00Z" };
    const found = (owner: unknown, name: unknown) =>
      owner === "shop" && name === "hats" ? { pullRequest: pullRequest() } : null;
    // The order of these tests matters, since the first variable name that matches decides the
    // shape of the reply. This shape alone carries reviewDecision.
    if ("repo" in variables)
      return { repository: { pullRequest: { ...pullRequest(), reviewDecision: pull.decision } } };
    if ("owner" in variables)
      return { rateLimit, viewer: { login: "ada" }, repository: found(variables["owner"], variables["name"]) };
    // What remains is a batch with numbered pairs: o0 "shop" and n0 "hats" come back as p0 with
    // the pull request, and any other repository as null.
    const names = Object.keys(variables).filter((name) => name.startsWith("o"));
    const aliases = names.map((owner) => [
      `p${owner.slice(1)}`,
      found(variables[owner], variables[`n${owner.slice(1)}`]),
    ]);
    return { rateLimit, ...Object.fromEntries(aliases) };
  };

  const server = await githubServer(({ body, path }) => {
    // Comes before any look at the path, so every kind of request uses one up: with stumbles at 2,
    // the next two requests get a 502 and the third a real answer.
    if (pull.stumbles > 0) {
      pull.stumbles--;
      return { status: 502 };
    }
    if (path === "/graphql")
      return { body: { data: graphql((body as { variables: Record<string, unknown> }).variables) } };
    const checks = pull.checks.map(({ conclusion, name }, index) => {
      return { id: index + 1, name, conclusion, status: conclusion ? "completed" : "in_progress" };
    });
    // The current head is part of the match, so checks asked for under another commit are not
    // found here.
    if (path.includes(`/commits/${pull.head}/check-runs?`)) return { body: { check_runs: checks } };
    // The workflow run stays without a conclusion as long as one check does.
    const isDone = checks.every(({ conclusion }) => conclusion !== null);
    const run = { id: 7, name: "CI", conclusion: isDone ? "failure" : null };
    if (path.includes(`/actions/runs?head_sha=${pull.head}&`)) return { body: { workflow_runs: [run] } };
    if (path.includes("/actions/runs/7/jobs?")) return { body: { jobs: checks } };
    // REST has other forms for some fields, so a lower-case state, a boolean mergeable and a head
    // object are laid over the GraphQL form.
    if (path.endsWith("/pulls/1"))
      return { body: { ...pullRequest(), state: "open", mergeable: true, head: { sha: pull.head } } };
    if (path.includes("/status?")) return { body: { statuses: [] } };
    // Job ids are the check's index plus one, so the logs of job 2 come from checks[1].
    const [, job] = /\/actions\/jobs\/(\d+)\/logs$/.exec(path) ?? [];
    return job ? { body: pull.checks[Number(job) - 1]!.log ?? "" } : undefined;
  });
  return { ...server, pull };
}
