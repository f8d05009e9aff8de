import { z } from "zod";
import type { GithubApi } from "#lib/runtime/github/github-api.ts";
import { splitRepo } from "#lib/runtime/github/github-api.ts";
import { list, number, numberOrNull, record, text, textOrNull } from "#lib/runtime/github/reply-fields.ts";
import { seenFieldsSchema, toSeen } from "../delivery/github-pull-requests.ts";
import type { SeenPullRequest } from "../storage/delivery/delivery-records.ts";
import type { PullRequestKey } from "../storage/github-watch.ts";

/** What a pull request looks like from far. */
export type Snapshot = SeenPullRequest & {
  checks: "failing" | "pending" | "passing" | "none";
  /** Two looks that saw the same have the same text here. */
  fingerprint: string;
};

/** What is left of the person's requests for this hour; null when GitHub did not say. */
export type RateLimit = { remaining: number; resetAt: string | null } | null;

/** Asks GraphQL with the person's token. */
export type Ask = { api: Pick<GithubApi, "ghGraphQLPartial">; token: string };

export const RATE_LIMIT = "rateLimit { remaining resetAt }";
export const SNAPSHOT_FIELDS = "number state isDraft title headRefOid updatedAt mergedAt closedAt";
const FINGERPRINT_FIELDS = `${SNAPSHOT_FIELDS} reviews { totalCount } reviewThreads { totalCount } commits(last: 1) { nodes { commit { oid statusCheckRollup { state } } } }`;

const CHECKS: Readonly<Record<string, Snapshot["checks"]>> = {
  FAILURE: "failing",
  ERROR: "failing",
  PENDING: "pending",
  EXPECTED: "pending",
  SUCCESS: "passing",
};

const totalSchema = record({ totalCount: number });
const commitSchema = record({ statusCheckRollup: record({ state: text }) });
const snapshotSchema = seenFieldsSchema.extend({
  number: z.number(),
  updatedAt: textOrNull,
  reviews: totalSchema,
  reviewThreads: totalSchema,
  commits: record({ nodes: list(record({ commit: commitSchema })) }),
});
const rateLimitSchema = record({ remaining: numberOrNull, resetAt: textOrNull });

/** Names a pull request whatever the letter case of its repository. */
export function prKeyString({ repoFullName, number }: PullRequestKey): string {
  return `${repoFullName.toLowerCase()}#${number}`;
}

/** Looks at many pull requests at once. One that GitHub does not give, as of a deleted repository, is null. */
export async function fetchFingerprints(
  ask: Ask,
  keys: readonly PullRequestKey[],
): Promise<{ snapshots: Map<string, Snapshot | null>; rateLimit: RateLimit }> {
  if (keys.length === 0) return { snapshots: new Map(), rateLimit: null };
  const data = await answer(ask, ...fingerprintQuery(keys));
  const snapshots = keys.map((key, index): [string, Snapshot | null] => {
    const found = record({ pullRequest: z.unknown().optional() }).parse(data[`p${index}`]).pullRequest;
    return [prKeyString(key), toSnapshot(found, key)];
  });
  return { snapshots: new Map(snapshots), rateLimit: toRateLimit(data) };
}

export function fingerprintQuery(keys: readonly PullRequestKey[]): [query: string, variables: object] {
  const variables = keys.flatMap(({ repoFullName, number }, index) => {
    const { owner, name } = splitRepo(repoFullName);
    return [
      [`o${index}`, owner],
      [`n${index}`, name],
      [`k${index}`, number],
    ];
  });
  const declared = keys.map((_, index) => `$o${index}: String!, $n${index}: String!, $k${index}: Int!`).join(", ");
  const reads = keys.map(
    (_, index) =>
      `p${index}: repository(owner: $o${index}, name: $n${index}) { pullRequest(number: $k${index}) { ${FINGERPRINT_FIELDS} } }`,
  );
  return [`query(${declared}) { ${RATE_LIMIT} ${reads.join(" ")} }`, Object.fromEntries(variables)];
}

/** Null for what is no pull request, or another one. */
export function toSnapshot(found: unknown, key: PullRequestKey): Snapshot | null {
  const parsed = snapshotSchema.safeParse(found).data;
  if (parsed?.number !== key.number) return null;
  const seen = toSeen(parsed);
  const { commits, reviews, reviewThreads, updatedAt } = parsed;
  const checks = CHECKS[commits.nodes[0]?.commit.statusCheckRollup.state ?? ""] ?? "none";
  const { status, draft, headSha } = seen;
  const told = [status, draft, headSha, updatedAt, checks, reviews.totalCount, reviewThreads.totalCount];
  return { ...seen, checks, fingerprint: JSON.stringify(told) };
}

/** What GraphQL answers, also when that is not all. Fails when it is nothing. */
export async function answer({ api, token }: Ask, query: string, variables: object): Promise<Record<string, unknown>> {
  const { data, errors } = await api.ghGraphQLPartial(token, query, variables);
  if (typeof data === "object" && data) return data as Record<string, unknown>;
  throw new Error(`GitHub gave no answer: ${errors.map(({ message }) => message).join("; ")}`);
}

export function toRateLimit(data: Record<string, unknown>): RateLimit {
  const { remaining, resetAt } = rateLimitSchema.parse(data["rateLimit"]);
  return remaining === null ? null : { remaining, resetAt };
}
