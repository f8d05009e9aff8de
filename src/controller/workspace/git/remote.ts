import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { parseGithubFullName, sshAddress, withoutCredentials } from "#lib/agent-runs/pr-stage/github-full-name.ts";
import { timeLimit } from "#shared/time-limit.ts";
import type { GitRunner } from "./git-runner.ts";
import { parseSettings } from "./repository-settings.ts";

const SSH_MS = 5_000;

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

/**
 * Where Git would push the thread's branch: to the remote that it follows, else where the person pushes the branch that it
 * goes into, else to `origin`. Its pull request opens where that branch comes from, which in a fork is another remote.
 */
export async function resolveRemote(git: GitRunner, repoRoot: string, branches: Branches): Promise<Remote | null> {
  const setting = await remoteSettings(git, repoRoot);
  const { thread, target } = branches;
  const of = (branch: string | null, name: string) => branch && setting(`branch.${branch}.${name}`);
  const isRemote = (name: string | null) =>
    Boolean(name && (setting(`remote.${name}.url`) || setting(`remote.${name}.pushurl`)));
  const name = [
    ...[of(thread, "pushremote"), of(thread, "remote")],
    ...[of(target, "pushremote"), setting("remote.pushdefault"), of(target, "remote"), "origin"],
  ].find(isRemote);
  if (!name) return null;

  const address = async (name: string, ...options: string[]) => {
    const { exitCode, stdout } = await git({ argv: ["remote", "get-url", ...options, "--", name], cwd: repoRoot });
    return exitCode === 0 ? withoutCredentials(stdout.trim().split("\n")[0]!) : "";
  };
  const url = await address(name, "--push");
  if (!url) return null;
  // What Git gives is rewritten by the person's settings, and either form may be the one that names GitHub.
  const githubPush = await onGithub([url, setting(`remote.${name}.pushurl`) || setting(`remote.${name}.url`)]);
  const source = [of(target, "remote"), name].find(isRemote)!;
  const github =
    githubPush && ((await onGithub([await address(source), setting(`remote.${source}.url`)])) ?? githubPush);
  return { name, url, github, githubPush };
}

/** What the remote that a branch follows calls it, for a pull request that is to go into it. */
export async function remoteBaseBranch(git: GitRunner, repoRoot: string, target: string): Promise<string> {
  const setting = await remoteSettings(git, repoRoot);
  const remote = setting(`branch.${target}.remote`);
  if (!remote || remote === ".") return target;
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

async function onGithub(urls: readonly string[]): Promise<string | null> {
  for (const url of urls) {
    const ssh = sshAddress(url);
    const name = parseGithubFullName(url) ?? (ssh && (await isGithub(ssh.host)) && parseGithubFullName(ssh.onGithub));
    if (name) return name;
  }
  return null;
}

const hosts = new Map<string, Promise<boolean>>();

/** Whether a host's name stands for GitHub in the person's SSH settings, as people have it for a second account. */
function isGithub(host: string): Promise<boolean> {
  let known = hosts.get(host);
  if (!known) {
    known = promisify(execFile)("ssh", ["-G", "--", host], { signal: timeLimit(SSH_MS) }).then(
      ({ stdout }) => /^hostname (?:ssh\.)?github\.com$/im.test(stdout),
      () => false,
    );
    hosts.set(host, known);
  }
  return known;
}
