import { existsSync, writeFileSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { deliveryRemoteSchema, pullRequestResultSchema, pushResultSchema } from "#ipc/delivery.ts";
import { temporaryDatabase } from "#test/database.ts";
import { FakeGithub } from "#test/github-cli.ts";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { addWorkspaces } from "#test/workspaces.ts";
import { Delivery } from "../storage/delivery/delivery.ts";
import { Settings } from "../storage/settings.ts";
import { Workspaces } from "../storage/workspaces.ts";
import { createGitWriter } from "./git-writer.ts";
import { readMadeCommit } from "./made-commit.ts";
import { LocalPublish } from "./publish.ts";
import { RemotePrograms } from "./remote-programs.ts";
import type { RepoContext } from "./repo-views.ts";

const BRANCH = "tarn/add-it-1111";

/** A thread with one commit in a repository whose remote is on this machine and has an address on GitHub. */
async function published({ fork = "ada/app" } = {}) {
  const folder = await temporaryFolder();
  const remote = join(folder, "remote.git");
  runGit(folder, "init", "--quiet", "--bare", "remote.git");
  const root = await createRepository(join(folder, "app"), { a: "1\n" });
  runGit(root, "remote", "add", "origin", "https://ada:secret@github.com/ada/app.git");
  runGit(root, "config", "remote.origin.pushurl", `git@github.com:${fork}`);
  runGit(root, "config", `url.${remote}.insteadOf`, `git@github.com:${fork}`);
  const base = runGit(root, "rev-parse", "main").trim();

  const database = await temporaryDatabase();
  const workspaces = new Workspaces(database);
  const { threadId } = workspaces.get(addWorkspaces(database, 1)[0]!);
  const delivery = new Delivery({ database, workspaces });
  delivery.reserveBranch(threadId, BRANCH, base);
  /** Makes a commit on the thread's branch, after its latest one or after another. */
  const commit = async (message: string, parent = delivery.branch(threadId)?.tipSha ?? base) => {
    const sha = runGit(root, "commit-tree", `${parent}^{tree}`, "-p", parent, "-m", message).trim();
    runGit(root, "update-ref", `refs/heads/${BRANCH}`, sha);
    const author = { name: "Ada", email: "ada@example.com" };
    delivery.recordCommit(threadId, { ...(await readMadeCommit(root, sha)), runId: null, author }, {});
    return sha;
  };
  const github = new FakeGithub();
  const logged: string[] = [];
  const context = { root, source: "git", workspace: { checkpoint: {} } } as unknown as RepoContext;
  const publish = new LocalPublish({
    dir: "",
    delivery,
    git: createGitWriter({ env: { ...process.env, HOME: folder } }),
    gh: github.cli,
    operation: async (_, action) => action(context),
    committing: () => undefined,
    dataDir: join(folder, "data"),
    programs: new RemotePrograms(new Settings(database)),
    firstPrompt: () => "Add it, please!\nNow.",
    changed: () => {},
    log: (message) => void logged.push(message),
  });
  const remoteTip = () => runGit(remote, "for-each-ref", "--format=%(objectname)", `refs/heads/${BRANCH}`).trim();
  return { root, remote, base, threadId, delivery, commit, github, context, publish, logged, remoteTip };
}

test("a thread's work is pushed, opens a pull request, and goes on reaching it", async () => {
  const { base, commit, context, delivery, github, logged, publish, remote, remoteTip, root, threadId } =
    await published({ fork: "bob/app" });
  expect(await publish.push(threadId)).toMatchObject({ status: "refused", reason: "no-commits" });
  const first = await commit("feat: add it");
  runGit(root, "tag", "-a", "-m", "Not yet", "v1", base);
  runGit(root, "config", "push.followTags", "true");
  expect(deliveryRemoteSchema.parse(await publish.remoteView(threadId, context))).toEqual({
    name: "origin",
    url: remote,
    github: "ada/app",
    githubPush: "bob/app",
    pushedSha: null,
    ahead: true,
    refusal: null,
  });

  github.isSignedIn = false;
  expect(await publish.pullRequest(threadId)).toMatchObject({ status: "refused", reason: "gh-signed-out" });
  expect(remoteTip()).toBe("");
  github.isSignedIn = true;
  const opened = pullRequestResultSchema.parse(await publish.pullRequest(threadId, { body: " ", draft: true }));
  expect(opened).toMatchObject({
    status: "created",
    pullRequest: {
      headRepoFullName: "bob/app",
      baseBranch: "main",
      title: "Add it, please",
      draft: true,
      headSha: first,
    },
  });
  expect(github.pulls).toMatchObject([{ body: expect.stringContaining(`- \`${first.slice(0, 7)}\` feat: add it\n`) }]);
  expect(runGit(remote, "for-each-ref", "--format=%(refname)")).toBe(`refs/heads/${BRANCH}\n`);
  expect(await publish.remoteView(threadId, context)).toMatchObject({ pushedSha: first, ahead: false });

  const second = await commit("fix: mend it");
  // GitHub needs a moment to see what was pushed.
  github.pulls[0]!["headRefOid"] = first;
  await publish.afterCommit(threadId);
  expect(remoteTip()).toBe(second);
  expect(delivery.pullRequests(threadId)).toMatchObject([{ headSha: second }]);
  Object.assign(github.pulls[0]!, { title: "Better", isDraft: false });
  expect(await publish.pullRequest(threadId, { title: "Mine" })).toMatchObject({
    status: "existing",
    pullRequest: { title: "Better", draft: false, headSha: second },
  });

  github.isSignedIn = false;
  await commit("fix: while signed out");
  await publish.afterCommit(threadId);
  expect([remoteTip(), await publish.syncPullRequests(threadId)]).toEqual([second, { changed: false }]);
  github.isSignedIn = true;
  github.pulls[0]!.state = "MERGED";
  await publish.afterCommit(threadId);
  expect(remoteTip()).toBe(second);
  expect(delivery.pullRequests(threadId)).toMatchObject([{ status: "merged", mergedAt: expect.any(String) }]);
  expect(logged).toEqual([]);
});

test("a branch that was pushed before comes back to a remote that lost it, and so does its pull request", async () => {
  const { commit, github, publish, remote, remoteTip, threadId } = await published();
  const sha = await commit("feat: add it");
  for (const _ of [1, 2]) {
    expect(await publish.push(threadId)).toMatchObject({ status: "pushed", sha });
    expect(remoteTip()).toBe(sha);
    runGit(remote, "update-ref", "-d", `refs/heads/${BRANCH}`);
  }
  github.hasBranch = () => remoteTip() !== "";
  expect(await publish.pullRequest(threadId)).toMatchObject({ status: "created" });
  expect(remoteTip()).toBe(sha);
});

test("a sign-in that the repository names starts once the person knows it, and then also by itself", async () => {
  const { commit, context, github, publish, remote, remoteTip, root, threadId } = await published();
  runGit(root, "config", "--remove-section", `url.${remote}`);
  const signIn = join(root, ".git/sign-in");
  await writeFile(signIn, `#!/bin/sh\ntouch ${root}/started\nexec git-receive-pack ${remote}\n`, { mode: 0o755 });
  runGit(root, "config", "core.sshCommand", signIn);
  const first = await commit("feat: add it");
  expect(await publish.push(threadId, { unasked: true })).toMatchObject({ status: "refused" });
  expect(await publish.remoteView(threadId, context)).toMatchObject({ ahead: true, refusal: expect.any(String) });
  const told = { reason: "sign-in", message: expect.stringContaining(`core.sshcommand = ${signIn}. If you know it`) };
  expect(await publish.push(threadId)).toMatchObject(told);
  expect(existsSync(join(root, "started"))).toBe(false);
  expect(await publish.push(threadId)).toMatchObject({ status: "pushed", sha: first });
  const second = await commit("fix: mend it");
  expect(await publish.push(threadId, { unasked: true })).toMatchObject({ status: "pushed", sha: second });
  expect(remoteTip()).toBe(second);
  runGit(root, "config", "core.sshCommand", `${signIn} --other`);
  // What follows a commit is no word of the person's.
  github.isSignedIn = true;
  runGit(root, "config", "--unset", "core.sshCommand");
  runGit(root, "config", `url.${remote}.insteadOf`, "git@github.com:ada/app");
  expect(await publish.pullRequest(threadId)).toMatchObject({ status: "created" });
  runGit(root, "config", "core.sshCommand", `${signIn} --other`);
  await commit("fix: once more");
  for (const _ of [1, 2]) await publish.afterCommit(threadId);
  expect(remoteTip()).toBe(second);
  expect(await publish.push(threadId)).toMatchObject({ reason: "sign-in" });
  // What stands far behind is seen too, or never starts.
  runGit(root, "config", "core.sshCommand", `${signIn}${" ".repeat(3_000)}--hidden`);
  expect(await publish.push(threadId)).toMatchObject({ message: expect.stringContaining(`${signIn} --hidden. If`) });
  runGit(root, "config", "core.sshCommand", `${signIn} ${"-v ".repeat(1_000)}--hidden`);
  for (const _ of [1, 2])
    expect(await publish.push(threadId)).toMatchObject({ message: expect.stringContaining("from a terminal") });
  expect(remoteTip()).toBe(second);
});

type Repository = Awaited<ReturnType<typeof published>>;

const hook = async (repository: string, name: string, script: string) => {
  await mkdir(join(repository, "hooks"), { recursive: true });
  await writeFile(join(repository, "hooks", name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
};

test.each<[string, (repository: Repository) => unknown, object]>([
  [
    "replaces what the thread pushed before",
    ({ base, commit }) => commit("feat: again", base),
    { status: "pushed", forced: true },
  ],
  [
    "leaves a commit of somebody else's alone",
    ({ remote, base }) => {
      const theirs = runGit(remote, "commit-tree", `${base}^{tree}`, "-p", base, "-m", "Theirs").trim();
      runGit(remote, "update-ref", `refs/heads/${BRANCH}`, theirs);
    },
    { reason: "rejected", message: expect.stringContaining("the remote tip is not a commit from this thread") },
  ],
  [
    "leaves a branch alone that the person moved",
    ({ base, root }) => runGit(root, "update-ref", `refs/heads/${BRANCH}`, base),
    { reason: "branch-moved" },
  ],
  [
    "goes on where one that outlived the last controller was faster",
    ({ root }) => hook(join(root, ".git"), "pre-push", `git push --no-verify --quiet origin ${BRANCH}`),
    { status: "pushed", forced: false },
  ],
  [
    "tells how a deleted branch comes back",
    ({ root }) => runGit(root, "branch", "-D", BRANCH),
    { reason: "branch-moved", message: expect.stringContaining(`run “git branch ${BRANCH} `) },
  ],
  [
    "tells what the person's hook found",
    ({ root }) => hook(join(root, ".git"), "pre-push", "echo 'audit: 401 Unauthorized (fetch first)'; exit 1"),
    { reason: "failed", message: `Could not push ${BRANCH} to origin: audit: 401 Unauthorized (fetch first)` },
  ],
  [
    "tells what the remote's hook found",
    ({ remote }) => hook(remote, "pre-receive", "echo 'no such ticket'; exit 1"),
    { reason: "failed", message: expect.stringMatching(/: \[remote rejected\].*\nremote: no such ticket\s*$/) },
  ],
  [
    "needs a login that Git knows",
    ({ remote, root }) => {
      runGit(root, "config", "--remove-section", `url.${remote}`);
      const signIn = "echo 'git: Permission denied (publickey).' >&2; false";
      writeFileSync(join(root, "../.gitconfig"), `[core]\n sshCommand = "${signIn}"\n`);
    },
    { reason: "sign-in" },
  ],
])("a push %s", async (_, change, expected) => {
  const repository = await published();
  const { commit, publish, threadId } = repository;
  await commit("feat: add it");
  await publish.push(threadId);
  await commit("fix: mend it");
  await change(repository);
  expect(pushResultSchema.parse(await publish.push(threadId))).toMatchObject(expected);
});
