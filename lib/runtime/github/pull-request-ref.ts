/*
 * Turns what somebody gave to name a pull request, an address or a number with or without a
 * repository, into a name and a number. `selectScopedRepo` then settles a repository name, given
 * or missing, against the connected ones. Input that can't be resolved ends in a `GithubRefusal`
 * with a code and a sentence on what to give instead.
 */
import { sameRepo } from "../../agent-runs/pr-stage/github-full-name.ts";
import { GithubRefusal } from "./github-refusal.ts";

/**
 * After the number the address must end or go on with a slash, a query or a fragment:
 * `/pull/12/files` gives 12, while `/pull/12abc` does not match.
 */
const PULL_URL = /^https?:\/\/(?:www\.)?github\.com\/([^/\s]+\/[^/\s]+)\/pull\/(\d+)(?:$|[/?#])/i;

/** A pull request as somebody names it. */
export type PullRequestRef = { fullName: string | undefined; prNumber: number | undefined };

type Named = { url?: string | undefined; repo?: string | undefined; number?: number | undefined };

export function parsePullRequestUrl(url: string): { fullName: string; prNumber: number } | null {
  // Without a match the empty array leaves both names undefined, which the next line turns into
  // null.
  const [, fullName, prNumber] = PULL_URL.exec(url.trim()) ?? [];
  return fullName ? { fullName, prNumber: Number(prNumber) } : null;
}

/** The address counts, else the number and the repository, which may both be missing. */
export function prRefFromArgs({ url, repo, number }: Named): PullRequestRef {
  // An empty address counts as none. One that can't be parsed is refused below, even if a number
  // came with it.
  if (!url) return { fullName: repo, prNumber: number };
  const named = parsePullRequestUrl(url);
  if (named) return named;
  throw new GithubRefusal(
    "invalid_ref",
    `Could not parse "${url}" as a GitHub pull request URL (expected https://github.com/<owner>/<repo>/pull/<number>).`,
  );
}

export function prRefFromUrlOrNumber(named: Named): PullRequestRef & { prNumber: number } {
  // The repository may still be undefined here; just the number is required.
  const { fullName, prNumber } = prRefFromArgs(named);
  if (prNumber !== undefined) return { fullName, prNumber };
  throw new GithubRefusal(
    "invalid_ref",
    "Provide either `url`, or `number` (plus `repo` when the project has more than one connected repo).",
  );
}

/** The one of the repositories in reach that is meant, written as it is there. */
export function selectScopedRepo(repos: readonly string[], fullName: string | undefined): string {
  const [only] = repos;
  if (only === undefined)
    throw new GithubRefusal(
      "no_repo_installation",
      "No GitHub-connected repos in this scope — the GitHub integration may not be installed.",
    );
  const connected = `Connected repos: ${repos.join(", ")}.`;
  if (fullName?.trim()) {
    // A name that matches nothing is refused even when a single repository is connected, so a
    // wrong name does not silently lead to that one.
    const found = repos.find((repo) => sameRepo(repo, fullName.trim()));
    if (found) return found;
    throw new GithubRefusal("repo_not_connected", `"${fullName}" is not connected in this scope. ${connected}`);
  }
  if (repos.length === 1) return only;
  throw new GithubRefusal("ambiguous_repo", `This scope has multiple connected repos — pass \`repo\`. ${connected}`);
}
