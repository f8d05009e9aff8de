/*
 * Plays through the loss of a project's folder: two commits are delivered from a thread's copy,
 * the folder is replaced by a clone that lacks them, and a new commit and merge bring both changes
 * back.
 */
import { rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { change, deliveredThread } from "#test/delivered-thread.ts";
import { runGit } from "#test/repository.ts";

test("commits that were lost with the person's folder are made again in a fresh clone of it", async () => {
  const { controller, copy, delivery, git, root, state, threadId } = await deliveredThread({
    "": { a: "1\n", b: "1\n" },
  });
  const remote = join(dirname(root), "remote.git");
  // Taken before the thread commits anything, so the later clone from it has neither commit.
  runGit(root, "clone", "--quiet", "--bare", root, remote);
  await change(copy, { a: "2\n" });
  await delivery.commit(threadId);
  await change(copy, { b: "2\n" });
  await delivery.commit(threadId);

  await rm(root, { recursive: true });
  runGit(dirname(root), "clone", "--quiet", remote, root);
  const { identity } = await controller.inspectFolder(root);
  await controller.reconnectProject(controller.threads.get(threadId).projectId, root, identity!);
  // The copy still holds both edits, so they count as uncommitted again, and one commit carries
  // them together.
  expect(await state()).toMatchObject([{ tipSha: null, uncommitted: true, merge: { state: "none" } }]);
  expect(await delivery.commit(threadId)).toMatchObject({ results: [{ status: "committed" }] });
  expect(await delivery.merge(threadId, "")).toMatchObject({ status: "merged" });
  expect([git("", "show", "main:a"), git("", "show", "main:b")]).toEqual(["2", "2"]);
});
