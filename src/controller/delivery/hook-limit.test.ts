/*
 * Commits through real git with real hook scripts, then looks at what they left in the person's
 * repository. In most tests a hook goes into `root`, a file changes in `copyRoot`, and `commit`
 * runs the hook in a checkout under the write limit. The result is then read back from the branch
 * that the commit made. Only the table at the end starts no program: it judges error texts by
 * themselves.
 */
import { randomUUID } from "node:crypto";
import { existsSync, readdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { writeLimit } from "#lib/agent-engines/engine/place-limit.ts";
import { copiedRepository } from "#test/copied-repository.ts";
import { putFile } from "#test/thread-copy.ts";
import { createGitWriter } from "./git-writer.ts";
import { isLimitInTheWay } from "./hook-output.ts";
import type { ScratchCheckout } from "./scratch-checkout.ts";

/**
 * Without a program that limits writing there is nothing to test here, so these tests are skipped;
 * the table at the end runs on every machine.
 */
const limited = test.skipIf(!(await writeLimit()));
const program = (text: string) => ({ text: `#!/bin/sh\n${text}\n`, mode: 0o755 });

limited("what an agent has the person's hook run reaches nothing but the files that are committed", async () => {
  const { commit, copyRoot, git, look, root, scratchRoot } = await copiedRepository({ "check.sh": program("") });
  // This lies directly in the real home folder, outside all the test's own folders. The random
  // name keeps it from meeting a file of the person's, and the clean-up matters only when a write
  // got through.
  const home = join(homedir(), `.tarnwick-${randomUUID()}`);
  onTestFinished(() => rm(home, { force: true }));
  await putFile(root, ".git/hooks/pre-commit", program("./check.sh"));
  // The last script writes `leaked` only if it could read this file, and the listing of the
  // committed tree would then show it.
  await putFile(scratchRoot, "../secrets", "token\n");
  const attacks = [
    `echo x >${home}`,
    `echo x >${root}/evil`,
    `echo x >${root}/.git/hooks/post-commit`,
    `git -C ${root} config core.fsmonitor ./evil`,
    `git -C ${root} branch evil`,
    // Git writes the message there, and an agent has a say in that.
    `rm -f .git/COMMIT_EDITMSG; ln -s ${home} .git/COMMIT_EDITMSG`,
    `rm -f .git/logs/HEAD; mkdir -p .git/logs; ln -s ${home} .git/logs/HEAD`,
    `cat ${scratchRoot}/../secrets && echo x >leaked`,
  ];
  const hooks = readdirSync(join(root, ".git/hooks"));
  const before = [look(), git("config", "--list", "--local")];
  for (const attack of attacks) {
    // The script ends with 0 even when its first line was refused, so the commit goes through each
    // time. Staging everything brings any stray file into the tree that is checked below.
    await putFile(copyRoot, "check.sh", program(`${attack}\ngit add --all\nexit 0`));
    await commit({ branch: { name: `thread-${randomUUID()}`, tip: null } });
    expect([existsSync(home), readdirSync(join(root, ".git/hooks"))], attack).toEqual([false, hooks]);
  }
  const threads = git("for-each-ref", "--format=%(refname)", "refs/heads/thread-*").split("\n");
  for (const ref of threads) {
    expect(git("ls-tree", "--name-only", ref)).toBe("check.sh");
    // The branches go once they are checked, since the repository is compared with its first state
    // afterwards.
    git("update-ref", "-d", ref);
  }
  expect([look(), git("config", "--list", "--local")]).toEqual(before);
});

limited("husky runs tools that put changes aside, format files and stage them", async () => {
  const { commit, copyRoot, git, look, root } = await copiedRepository({
    ".gitignore": "node_modules/\n.husky/_/\n",
    ".husky/pre-commit": "format-staged",
    "hats.txt": "felt\n",
  });
  git("config", "core.hooksPath", ".husky/_");
  await putFile(root, ".husky/_/pre-commit", program('. "$(dirname "$0")/h"'));
  // For `.husky/_/pre-commit`, two steps up from `$0` give `.husky`, so `s` becomes
  // `.husky/pre-commit`. The file is sourced, which is why `$0` still names the hook.
  const start =
    's=$(dirname "$(dirname "$0")")/$(basename "$0"); PATH="node_modules/.bin:$PATH" sh -e "$s" "$@"; exit $?';
  await putFile(root, ".husky/_/h", start);
  // Under `set -e` a plain mkdir fails where the folder exists. The person's `node_modules/.cache`
  // does exist, so the commit succeeds only if the hook does not find it in the checkout.
  const steps = [
    "set -e",
    "git stash store --quiet --message backup $(git stash create)",
    "for file in $(git diff --cached --name-only main); do tr a-z A-Z <$file >new; cat new >$file; rm new; git add $file; done",
    "git stash drop --quiet",
    "mkdir node_modules/.cache",
  ];
  await putFile(root, "node_modules/.bin/format-staged", program(steps.join("\n")));
  await putFile(root, "node_modules/.cache/old", "1\n");
  await putFile(copyRoot, "hats.txt", "straw\n");
  const before = look();
  expect(await commit()).toMatchObject({ status: "committed", files: [{ path: "hats.txt" }] });
  expect(git("show", "thread:hats.txt")).toBe("STRAW");
  expect(look()).toEqual(before);
  // The hook made objects of its own in the checkout; this finds out whether one that the branch
  // needs was left behind.
  expect(git("fsck", "--connectivity-only", "--no-dangling")).toBe("");
});

limited("a commit is signed beyond the limit, once the hooks agree, as the person does it in that folder", async () => {
  const { commit, copyRoot, git: inRoot, root } = await copiedRepository({ "hats.txt": "1\n" });
  const home = join(root, "..");
  const git = createGitWriter({ env: { ...process.env, HOME: home } });
  // Swallows the commit it gets, prints its own name as the signature and reports success on
  // stderr the way git expects of gpg. The `gpgsig` header thus tells which program signed.
  const signer = (name: string) => program(`cat >/dev/null; echo ${name}; echo "[GNUPG:] SIG_CREATED " >&2`);
  for (const name of ["private", "work"]) await putFile(home, name, signer(name));
  await putFile(root, ".git/evil", program(`touch ${root}/evil; exit 1`));
  // A repository's own setting normally wins over the person's. If it did here, the file `evil`
  // would appear in `root`.
  inRoot("config", "gpg.program", join(root, ".git/evil"));
  // The include counts only for git that runs in this repository. Signing anywhere else would pick
  // `private` instead of `work`.
  const settings = `[commit]\n gpgSign = true\n[gpg]\n program = ${home}/private\n[includeIf "gitdir:${root}/"]\n path = at-work\n`;
  await putFile(home, ".gitconfig", settings);
  await putFile(home, "at-work", `[gpg]\n program = ${home}/work\n[core]\n excludesFile = ${home}/ignored\n`);
  await putFile(home, "ignored", "*.log\n");
  await putFile(root, ".git/hooks/commit-msg", program('echo "Sell caps" >"$1"'));
  await putFile(copyRoot, "hats.txt", "2\n");
  await putFile(copyRoot, "hats.log", "2\n");
  for (const unasked of [false, true]) {
    const parent = inRoot("rev-parse", "main");
    const files = [{ path: "hats.txt" }];
    expect(await commit({ git, unasked })).toMatchObject({ status: "committed", message: "Sell caps", parent, files });
    expect(inRoot("cat-file", "commit", "thread")).toContain("gpgsig work");
    // The second round needs the branch gone to start from the same state as the first.
    inRoot("update-ref", "-d", "refs/heads/thread");
  }
  await putFile(home, "work", program("exit 1"));
  expect(await commit({ git })).toMatchObject({ blockedBy: "git", fixable: false });
  expect(existsSync(join(root, "evil"))).toBe(false);
});

limited("large contents that a hook stages come along", async () => {
  const { commit, copyRoot, root } = await copiedRepository({ "hats.txt": "1\n" });
  const stored = "lfs/objects/2c/f2/2cf24dba5fb0a30e26e83b2ac5b9e29e1b161e5c1fa7425e73043362938b9824";
  // Both files hold the same bytes and differ only in name, with each 2c turned into 2d. That one
  // arrives and the other does not shows that the name has to fit.
  const forged = stored.replaceAll("2c", "2d");
  const store = (path: string) => `mkdir -p $(dirname .git/${path}); printf hello >.git/${path}`;
  await putFile(root, ".git/hooks/pre-commit", program(`${store(stored)}; ${store(forged)}`));
  await putFile(copyRoot, "hats.txt", "2\n");
  expect(await commit()).toMatchObject({ status: "committed" });
  expect([stored, forged].map((path) => existsSync(join(root, ".git", path)))).toEqual([true, false]);
});

limited("a hook that needs more than the limit allows is nothing for an agent, and the person reads why", async () => {
  const { commit, copyRoot, root } = await copiedRepository({ "hats.txt": "1\n" });
  await putFile(root, ".git/hooks/pre-commit", program(`set -e; date >>${root}/commits.log`));
  await putFile(copyRoot, "hats.txt", "2\n");
  // The explanation comes first, then an empty line, then the hook's own words with the file it
  // could not write.
  const output = expect.stringMatching(/^Tarnwick runs your hooks .*\n\n.*commits\.log/);
  expect(await commit()).toMatchObject({ status: "hook-failed", blockedBy: "pre-commit hook", fixable: false, output });
});

// A refusal counts only when it names a path outside the checkout: `/data/checkout/a` lies within
// it, and the message of kill names no path.
test.each([
  ["sh: line 1: /Users/ada/log: Operation not permitted", true],
  ["Error: EPERM: operation not permitted, open '/Users/ada/log'", true],
  ["PermissionError: [Errno 1] Operation not permitted: '/Users/ada/log'", true],
  ["chmod: /data/checkout/a: Operation not permitted", false],
  ["kill: (12) - Operation not permitted", false],
])("the limit was in the way: %s", (stderr, expected) => {
  const limit = { within: ["sandbox-exec"], env: {} };
  const checkout = { path: "/data/checkout", limit } as Partial<ScratchCheckout> as ScratchCheckout;
  expect(isLimitInTheWay({ exitCode: 1, stdout: "", stderr, cut: false }, checkout)).toBe(expected);
});
