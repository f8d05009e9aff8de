import { git } from "./git.ts";

/** The branch of a repository that a new copy starts from, and where it stands. */
export type BranchStanding = {
  /** Null on a detached HEAD. */
  branch: string | null;
  isCheckedOut: boolean;
  /** The commit of the branch itself, or that of a detached HEAD; null for a branch that only the remote has. */
  commit: string | null;
  upstream: Upstream | null;
  /** How many commits the branch has that its upstream lacks, and the reverse. */
  ahead: number;
  behind: number;
  /** The branch follows one that its remote no longer has. */
  isUpstreamGone: boolean;
};

export type Upstream = {
  ref: string;
  /** "origin/main" and the like. */
  name: string;
  commit: string;
};

const LOCAL = "refs/heads/";
const ORIGIN = "refs/remotes/origin/";

/** Looks at the base branch where the repository or its `origin` has it, else at the branch that is checked out. */
export async function branchStanding(root: string, baseBranch: string | null | undefined): Promise<BranchStanding> {
  const checkedOut = await checkedOutBranch(root);
  const hasBase =
    baseBranch && ((await commitOf(root, LOCAL + baseBranch)) || (await commitOf(root, ORIGIN + baseBranch)));
  const branch = hasBase ? baseBranch : checkedOut;
  const isCheckedOut = branch === checkedOut;
  const commit = await commitOf(root, branch ? LOCAL + branch : "HEAD");
  const standing = { branch, isCheckedOut, commit, upstream: null, ahead: 0, behind: 0, isUpstreamGone: false };
  if (!branch) return standing;

  const configured = (await git(root, ["for-each-ref", "--format=%(upstream)", LOCAL + branch])).trim();
  const ref = configured || ORIGIN + branch;
  const upstreamCommit = await commitOf(root, ref);
  if (!upstreamCommit) return { ...standing, isUpstreamGone: configured !== "" };
  const [ahead, behind] = commit ? await countBetween(root, commit, upstreamCommit) : [0, 0];
  const name = ref.replace(/^refs\/(heads|remotes)\//, "");
  return { ...standing, upstream: { ref, name, commit: upstreamCommit }, ahead, behind };
}

/** Null on a detached HEAD. Git's own short name is another one where a tag is called like the branch. */
export async function checkedOutBranch(root: string): Promise<string | null> {
  const head = await git(root, ["symbolic-ref", "--quiet", "HEAD"], { codes: [1] });
  return head.trim().slice(LOCAL.length) || null;
}

/** How many commits the first of two has that the second lacks, and the reverse. */
export async function countBetween(root: string, first: string, second: string): Promise<[number, number]> {
  const counts = await git(root, ["rev-list", "--left-right", "--count", `${first}...${second}`]);
  const [ahead, behind] = counts.split("\t").map(Number);
  return [ahead!, behind!];
}

/** Null when there is no such ref. */
export async function commitOf(root: string, ref: string): Promise<string | null> {
  const options = ["--verify", "--quiet", "--end-of-options", `${ref}^{commit}`];
  return (await git(root, ["rev-parse", ...options], { codes: [1, 128] })).trim() || null;
}

/** The short name of the branch that the remote offers first, "origin/main"; null when that can't be told. */
export async function remoteDefaultBranch(root: string): Promise<string | null> {
  const head = await git(root, ["symbolic-ref", "--quiet", `${ORIGIN}HEAD`], { codes: [1, 128] });
  const named = head.trim().slice("refs/remotes/".length);
  for (const name of [named, "origin/main", "origin/master"])
    if (name && (await commitOf(root, `refs/remotes/${name}`))) return name;
  return null;
}
