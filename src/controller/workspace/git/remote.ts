import { parseGithubFullName, withoutCredentials } from "#lib/agent-runs/pr-stage/github-full-name.ts";
import type { GitRunner } from "./git-runner.ts";
import { parseSettings } from "./repository-settings.ts";

/** Where a thread's branch is pushed. */
export type Remote = {
  name: string;
  /** Without credentials. */
  url: string;
  /** The repository on GitHub in which its pull request opens, as "owner/name"; null elsewhere. */
  github: string | null;
  /** The one that the branch is pushed to: the same one or a fork. */
  githubPush: string | null;
};

/** The thread's branch and the one that it goes into, as far as there are any. */
export type Branches = { thread: string | null; target: string | null };

/** The remote that the thread's branch follows, else the one that its target follows, else `origin`. */
export async function resolveRemote(git: GitRunner, repoRoot: string, branches: Branches): Promise<Remote | null> {
  const setting = await remoteSettings(git, repoRoot);
  const candidates = [branches.thread, branches.target].map((branch) => branch && setting(`branch.${branch}.remote`));
  const name = [...candidates, "origin"].find(
    (name) => name && (setting(`remote.${name}.url`) || setting(`remote.${name}.pushurl`)),
  );
  if (!name) return null;

  const address = async (...options: string[]) => {
    const { exitCode, stdout } = await git({ argv: ["remote", "get-url", ...options, "--", name], cwd: repoRoot });
    return exitCode === 0 ? withoutCredentials(stdout.trim().split("\n")[0]!) : "";
  };
  const url = await address("--push");
  if (!url) return null;
  // What Git gives is rewritten by the person's settings, and either form may be the one that names GitHub.
  const configured = setting(`remote.${name}.url`);
  const githubPush = onGithub([url, setting(`remote.${name}.pushurl`) || configured]);
  const github = githubPush && (onGithub([await address(), configured]) ?? githubPush);
  return { name, url, github, githubPush };
}

/** What the remote calls the branch that a pull request is to go into. */
export async function remoteBaseBranch(
  git: GitRunner,
  repoRoot: string,
  remote: Remote,
  target: string,
): Promise<string> {
  const setting = await remoteSettings(git, repoRoot);
  if (setting(`branch.${target}.remote`) !== remote.name) return target;
  return /^refs\/heads\/(.+)$/s.exec(setting(`branch.${target}.merge`))?.[1] ?? target;
}

/** The branch that is checked out in a folder; null when none is. */
export async function checkedOut(git: GitRunner, root: string): Promise<string | null> {
  const { exitCode, stdout } = await git({ argv: ["symbolic-ref", "-q", "HEAD"], cwd: root });
  return (exitCode === 0 && stdout.trim().slice("refs/heads/".length)) || null;
}

/** Reads what is set about remotes and branches. What is not set is empty. */
async function remoteSettings(git: GitRunner, repoRoot: string): Promise<(name: string) => string> {
  const argv = ["config", "-z", "--get-regexp", "^(remote|branch)\\."];
  const { exitCode, stdout } = await git({ argv, cwd: repoRoot, whole: true });
  const settings = new Map(parseSettings(exitCode === 0 ? stdout : "").map(({ name, value }) => [name, value ?? ""]));
  return (name) => settings.get(name) ?? "";
}

function onGithub(urls: readonly string[]): string | null {
  return urls.map(parseGithubFullName).find((name) => name !== null) ?? null;
}
