/*
 * Each test makes a repository with `copiedRepository`, writes hooks and settings on the person's
 * side (`root`) and the agent's work on the thread's (`copyRoot`), then calls `commit` and
 * compares the answer. The hooks are real shell scripts, so the results hang on their exit codes
 * and output. Afterwards the tests look at what is left behind: the branch `thread`, its contents
 * and the person's folder. `toMatchObject` compares just the fields that are named, but a listed
 * array must have the same length.
 */
import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { copiedRepository } from "#test/copied-repository.ts";
import { putFile } from "#test/thread-copy.ts";

/**
 * Git passes over a hook that is not executable, hence the mode.
 */
const hook = (text: string) => ({ text: `#!/bin/sh\n${text}\n`, mode: 0o755 });

const fixable = { status: "hook-failed", blockedBy: "pre-commit hook", fixable: true };
const notFixable = { ...fixable, fixable: false };
const committed = { status: "committed" };

// The columns are the title, the hook's file name, its script and the fields to expect. A hook
// that merely lacks its program ends as committed, since the commit is made again with
// `--no-verify`; one that goes on and fails for another reason still blocks. The hook that refuses
// once writes 3 and exits with 1; that change is staged and the second run finds the 3. The one
// that refuses again appends a line at each run, and there is just one retry.
test.each<[string, string, string, object]>([
  ["refuses", "pre-commit", "echo 'a.ts: no semicolon'; exit 1", { ...fixable, output: "a.ts: no semicolon" }],
  ["cannot reach the network", "pre-commit", "echo connect ECONNREFUSED; exit 1", notFixable],
  ["needs a package of another system", "pre-commit", "echo 'a.node: invalid ELF header'; exit 1", notFixable],
  ["finds a module missing", "pre-commit", "echo 'module ./x: not found'; exit 1", fixable],
  ["says that there is nothing to commit", "pre-commit", "echo nothing to commit; exit 1", fixable],
  ["needs a program that is not here", "pre-commit", "no-such-program --all", committed],
  ["was written for an interpreter that is not here", "pre-commit", "exec /usr/bin/env no-such-program", committed],
  ["goes on after a program that is not here", "pre-commit", "no-such-program; echo 1 test failed; exit 1", fixable],
  ["formats a file and refuses once", "pre-commit", "grep -q 3 hats.txt || { echo 3 >hats.txt; exit 1; }", committed],
  ["formats a file and refuses again", "pre-commit", "echo 3 >>hats.txt; echo Too long; exit 1", fixable],
  ["cannot run its tests", "pre-commit", "echo 'error: cannot run tests: 1 failed'; exit 1", fixable],
  ["dislikes the message", "commit-msg", "echo Too long; exit 1", { blockedBy: "commit-msg hook", fixable: false }],
  ["wants a conventional message", "commit-msg", "grep -q '^chore: sell hats$' \"$1\"", committed],
  ["changes the message", "commit-msg", 'echo "Sell caps" > "$1"', { ...committed, message: "Sell caps" }],
])("a hook that %s", async (_, name, script, expected) => {
  const { commit, copyRoot, git, look, root } = await copiedRepository({ "hats.txt": "1\n" });
  await putFile(root, `.git/hooks/${name}`, hook(script));
  await putFile(copyRoot, "hats.txt", "2\n");
  // Taken after both files are written, so that the comparison below covers only what the commit
  // itself does.
  const before = look();
  const result = await commit();
  expect(result).toMatchObject(expected);
  expect(look()).toEqual(before);
  // A refused commit must not leave a branch behind.
  expect(git("branch", "--list", "thread")).toBe(result.status === "committed" ? "thread" : "");
});

test("what a hook made of a file stays in the branch with the next commit", async () => {
  const { commit, copyRoot, git, root } = await copiedRepository({ "hats.txt": "1\n" });
  // The hook stages its own line, so the commit holds two lines while the copy's file still has
  // one.
  await putFile(root, ".git/hooks/pre-commit", hook("echo '(c) Ada' >> hats.txt; git add hats.txt"));
  await putFile(copyRoot, "hats.txt", "2\n");
  const first = await commit();
  if (first.status !== "committed") throw new Error(first.status);
  // If the hook ran again, it would append another line and hats.txt would be among the files of
  // the second commit.
  await rm(join(root, ".git/hooks/pre-commit"));
  await putFile(copyRoot, "caps.txt", "1\n");
  // The second commit builds on the first. By the first one's fingerprints, the copy's hats.txt
  // counts as committed already, although it lacks the hook's line; otherwise that line would be
  // taken out again.
  const next = { committed: first.fingerprints, branch: { name: "thread", tip: first.sha } };
  expect(await commit(next)).toMatchObject({ files: [{ path: "caps.txt" }] });
  expect(git("show", "thread:hats.txt")).toBe("2\n(c) Ada");
});

test("a hook runs the tools that are installed in the person's folder, and leaves them there", async () => {
  const { commit, copyRoot, git, root } = await copiedRepository({ ".gitignore": "node_modules/\n", "lib/a": "1\n" });
  const lint = "lib/node_modules/.bin/lint";
  // Only the person's folder has this program. It fails while lib/a has no 3 in it.
  await putFile(root, lint, hook("grep 3 lib/a"));
  // After a pass the hook removes `.bin` and stages everything. In the checkout `.bin` is a link
  // in a real node_modules folder, so the removal takes the link alone, and the ignore rule, which
  // matches only folders, still applies to node_modules.
  await putFile(root, ".git/hooks/pre-commit", hook(`${lint} && rm -r lib/node_modules/.bin && git add --all`));
  await putFile(copyRoot, "lib/a", "2\n");
  // With a 2 in the file grep exits with 1, and `&&` keeps the rest of the hook from running.
  expect(await commit()).toMatchObject(fixable);
  await putFile(copyRoot, "lib/a", "3\n");
  expect(await commit()).toMatchObject(committed);
  expect(git("diff", "--name-only", "main", "thread")).toBe("lib/a");
  expect(existsSync(join(root, lint))).toBe(true);
});

test.each([false, true])(
  "a hook finds what the agent's work needs beside the commit (nobody looked yet: %s)",
  async (unasked) => {
    const { checkpoint, commit, copyRoot, root } = await copiedRepository({
      ".gitignore": "node_modules/\n",
      "package.json": "{}",
      "own/index.js": "old",
    });
    await putFile(root, "node_modules/@shop/own", { link: "../../own" });
    await putFile(root, "node_modules/@shop/hats/index.js", "");
    await putFile(root, ".git/hooks/pre-commit", hook("node app.js && git add --all"));
    // This package and the one it requires are installed in the copy alone, while hats is in the
    // person's folder alone.
    await putFile(copyRoot, "node_modules/@shop/caps/index.js", "require('inner')");
    await putFile(copyRoot, "node_modules/inner/index.js", "");
    // The base has `old` here, which throws a ReferenceError when it runs. The hook thus passes
    // only if the link to own leads to the version being committed.
    await putFile(copyRoot, "own/index.js", "");
    await putFile(copyRoot, "mine.js", "");
    const needed = ["@shop/own", "@shop/hats", "@shop/caps", "./mine"].map((name) => `require("${name}");`);
    await putFile(copyRoot, "app.js", needed.join("\n"));
    // mine.js is needed by app.js but left out of `changed`, so the hook must find it without the
    // commit taking it in.
    const uncommitted = { ...checkpoint, untracked: ["mine.js"] };
    const result = await commit({ checkpoint: uncommitted, changed: ["app.js", "own/index.js"], unasked });
    // The hook ran `git add --all`, and yet the commit has exactly the two files that were asked
    // for.
    expect(result).toMatchObject({ ...committed, files: [{ path: "app.js" }, { path: "own/index.js" }] });
  },
);

test("a commit that git cannot sign is nothing for an agent", async () => {
  const { commit, copyRoot, git } = await copiedRepository({ "hats.txt": "1\n" });
  git("config", "commit.gpgSign", "true");
  // The program `false` exits with 1 at once, so signing fails. Git then ends with a code other
  // than 1, which tells this from a hook's refusal.
  git("config", "gpg.program", "false");
  await putFile(copyRoot, "hats.txt", "2\n");
  expect(await commit()).toMatchObject({ status: "hook-failed", blockedBy: "git", fixable: false });
});

test("the person's own hook rules, not what an agent made of it", async () => {
  const { commit, copyRoot, git } = await copiedRepository({ ".githooks/pre-commit": hook("exit 1") });
  git("config", "core.hooksPath", ".githooks");
  // The copy's version would let the commit through, so a refusal proves that the committed one
  // ran.
  await putFile(copyRoot, ".githooks/pre-commit", hook("exit 0"));
  expect(await commit()).toMatchObject(fixable);
});

test("a commit that a hook put elsewhere is none of the thread's", async () => {
  const { commit, copyRoot, git, root } = await copiedRepository({ "hats.txt": "1\n" });
  // `commit-tree` without `-p` makes a commit with the same files but no parent, and HEAD is moved
  // to it.
  await putFile(root, ".git/hooks/post-commit", hook("git update-ref HEAD $(git commit-tree -m Other HEAD^{tree})"));
  await putFile(copyRoot, "hats.txt", "2\n");
  await expect(commit()).rejects.toThrow("A hook rewrote the commit onto a different parent");
  expect(git("branch", "--list", "thread")).toBe("");
});
