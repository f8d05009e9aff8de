/*
 * Proves that programs configured inside a repository cannot write outside it when Thimble-like
 * automation commits or pushes unasked.
 */
import { randomUUID } from "node:crypto";
import { mkdir, readdir, rm } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { writeLimit } from "#lib/agent-engines/engine/place-limit.ts";
import { change, deliveredThread } from "#test/delivered-thread.ts";
import { putFile } from "#test/thread-copy.ts";

/**
 * Without a working write limit on this machine there is nothing to prove, so these tests are
 * skipped.
 */
const limited = test.skipIf(!(await writeLimit()));
const program = (text: string) => ({ text: `#!/bin/sh\n${text}\n`, mode: 0o755 });

/** A folder that no limited program can write in. Each program that an agent put into the repository leaves a mark there. */
async function armedRepository() {
  const marks = join(homedir(), `.tarnwick-${randomUUID()}`);
  await mkdir(marks);
  onTestFinished(() => rm(marks, { recursive: true }));
  // The attribute sends text files through the filter named "agents", whose commands are
  // configured below.
  const thread = await deliveredThread({ "": { ".gitattributes": "*.txt filter=agents\n", "a.txt": "1\n" } });
  const { git, root } = thread;
  // When the limit bars the touch, "; true" still lets the hook succeed. A missing mark is then
  // the sole trace of the limit, and Git goes on.
  for (const name of ["reference-transaction", "post-index-change", "pre-push"])
    await putFile(root, `.git/hooks/${name}`, program(`touch ${marks}/${name}; true`));
  // This signer fails on purpose: if it were the one used, no signed commit would come about.
  await putFile(root, ".git/signer", program(`touch ${marks}/signer; exit 1`));
  git("", "config", "gpg.program", join(root, ".git/signer"));
  git("", "config", "commit.gpgSign", "true");
  const home = join(root, "..");
  await putFile(home, "signer", program('cat >/dev/null; echo ADA; echo "[GNUPG:] SIG_CREATED " >&2'));
  await putFile(home, ".gitconfig", `[gpg]\n  program = ${home}/signer\n`);
  git("", "config", "core.fsmonitor", `touch ${marks}/monitor; false`);
  // The clean filter still passes its input on in capitals when the touch fails, so the committed
  // text shows that it ran.
  git("", "config", "filter.agents.clean", `touch ${marks}/clean; tr a-z A-Z`);
  git("", "config", "filter.agents.smudge", `touch ${marks}/smudge; cat`);
  return { ...thread, marksPath: marks, marks: () => readdir(marks) };
}

// Each row gives the unasked flag and the marks that are expected after the commit.
limited.each([
  [true, []],
  // This hook tells of each branch that the person moves.
  [false, ["reference-transaction"]],
])(
  "programs that an agent put into a repository do nothing outside of a commit (by itself: %s)",
  async (unasked, started) => {
    const { copy, delivery, git, marks, threadId } = await armedRepository();
    await change(copy, { "a.txt": "sell hats\n" });
    const { results } = await delivery.commit(threadId, { unasked });
    expect(await marks()).toEqual(started);
    expect(results).toMatchObject([{ status: "committed" }]);
    // A filter may encrypt, so it is not left out. The person's own signer signs.
    const sha = results[0]?.status === "committed" && results[0].commit.sha;
    // The capitals come from the clean filter, although it left no mark.
    expect(git("", "show", `${sha}:a.txt`)).toBe("SELL HATS");
    expect(git("", "cat-file", "commit", `${sha}`)).toContain("gpgsig ADA");
  },
);

limited("nor do they at a push that nobody asked for, where the hooks on both ends still rule", async () => {
  const { copy, delivery, git, marks, marksPath, root, threadId } = await armedRepository();
  const remote = join(root, "../remote.git");
  git("", "clone", "--quiet", "--bare", ".", remote);
  await putFile(remote, "hooks/post-receive", program(`touch ${marksPath}/post-receive`));
  git("", "remote", "add", "origin", "https://example.com/shop.git");
  // Git swaps the address for the local path, so the push reaches the bare clone without a
  // network.
  git("", "config", `url.${remote}.insteadOf`, "https://example.com/shop.git");
  // If the repository's own choice of receiving program were followed, it would leave a mark.
  git("", "config", "remote.origin.receivepack", `touch ${marksPath}/receive; git-receive-pack`);
  await change(copy, { "a.txt": "sell hats\n" });
  const { results } = await delivery.commit(threadId, { unasked: true });
  const sha = results[0]?.status === "committed" && results[0].commit.sha;

  const push = async () => (await delivery.push(threadId, { unasked: true })).results;
  // The hook prints the remote's name, then fields 2 and 4 of its input: the local commit and the
  // one at the remote. Its exit code of 1 stops the push.
  await putFile(root, ".git/hooks/pre-push", program('echo "$1 $(cut -d" " -f2,4)"; exit 1'));
  // Git gives forty zeros for a branch that the remote does not have yet.
  const message = expect.stringContaining(`: origin ${sha} ${"0".repeat(40)}`);
  expect(await push()).toMatchObject([{ status: "refused", message }]);
  await putFile(root, ".git/hooks/pre-push", program(`touch ${marksPath}/pre-push; true`));
  // Now the local hook agrees and the remote's refuses, and its words have to reach the message.
  await putFile(remote, "hooks/update", program("echo Not today; exit 1"));
  expect(await push()).toMatchObject([{ status: "refused", message: expect.stringContaining("Not today") }]);
  await rm(join(remote, "hooks/update"));
  expect(await push()).toMatchObject([{ status: "pushed", sha }]);
  // The branch name is not known here, so it is looked up by the commit it points at.
  const branch = git("", "for-each-ref", "--format=%(refname:short)", `--points-at=${sha}`, "refs/heads");
  expect(git("", "rev-parse", `${branch}@{upstream}`)).toBe(sha);
  // This covers the remote's post-receive hook as well, which belongs to the push that went
  // through.
  expect(await marks()).toEqual([]);
});
