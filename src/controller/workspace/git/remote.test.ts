import { delimiter, join } from "node:path";
import { expect, test, vi } from "vitest";
import { createRepository, runGit } from "#test/repository.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { putFile } from "#test/thread-copy.ts";
import { createGitRunner } from "./git-runner.ts";
import { remoteBaseBranch, resolveRemote } from "./remote.ts";

const ORIGIN = "https://github.com/bob/app.git";

test.each<[string, Record<string, string>, object]>([
  ["follows none", {}, { name: "origin", github: "bob/app", githubPush: "bob/app" }],
  [
    "follows the original of a fork",
    { "branch.main.remote": "upstream", "branch.main.merge": "refs/heads/trunk", "remote.pushDefault": "origin" },
    { name: "origin", github: "ada/app", githubPush: "bob/app" },
  ],
  [
    "is pushed elsewhere than it comes from",
    { "branch.main.remote": "upstream", "branch.main.merge": "refs/heads/trunk", "branch.main.pushRemote": "origin" },
    { name: "origin", github: "ada/app", githubPush: "bob/app" },
  ],
  [
    "goes on where the thread was pushed",
    { "branch.tarn/hats.remote": "upstream", "remote.pushDefault": "origin" },
    { name: "upstream", github: "ada/app", githubPush: "ada/app" },
  ],
])("a thread is pushed as Git would do it when its target %s", async (_, settings, remote) => {
  const root = await createRepository(await temporaryFolder(), { a: "1" });
  runGit(root, "remote", "add", "origin", ORIGIN);
  runGit(root, "remote", "add", "upstream", "https://github.com/ada/app.git");
  for (const [name, value] of Object.entries(settings)) runGit(root, "config", name, value);
  const git = createGitRunner();
  expect(await resolveRemote(git, root, { thread: "tarn/hats", target: "main" })).toMatchObject(remote);
  expect(await remoteBaseBranch(git, root, "main")).toBe("branch.main.merge" in settings ? "trunk" : "main");
});

test.each([
  ["git@github.com-work:ada/app.git", "ada/app"],
  ["ssh://git@ssh.github.com:443/ada/app.git", "ada/app"],
  ["git@gitlab.com:ada/app.git", null],
  ["git@-oProxyCommand=evil:ada/app.git", null],
])("%s is %s on GitHub, by the person's SSH settings", async (url, github) => {
  const programs = await temporaryFolder();
  const ssh = '#!/bin/sh\n[ "$3" = github.com-work ] && echo hostname github.com || echo "hostname $3"\n';
  await putFile(programs, "ssh", { text: ssh, mode: 0o755 });
  vi.stubEnv("PATH", `${programs}${delimiter}${process.env["PATH"]}`);
  const root = await createRepository(join(programs, "app"), { a: "1" });
  runGit(root, "remote", "add", "origin", url);
  const remote = await resolveRemote(createGitRunner(), root, { thread: null, target: null });
  expect(remote).toMatchObject({ url, github, githubPush: github });
});
