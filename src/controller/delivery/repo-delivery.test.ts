/*
 * Checks what a thread's state reports around a commit: a path that the commit skipped, and a
 * commit that a slow hook holds up. Both tests change files in the copy, commit through `delivery`
 * and compare `state()` before and after. The second steers a real pre-commit hook with two marker
 * files, so its steps follow each other without guessed delays.
 */
import { existsSync } from "node:fs";
import { symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { change, deliveredThread } from "#test/delivered-thread.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { putFile } from "#test/thread-copy.ts";

test("what a commit could not take is told until it is gone", async () => {
  const { copy, delivery, state, threadId } = await deliveredThread({ "": { a: "1\n" } });
  await change(copy, { a: "2\n" });
  // Only the link that leads out of the copy is left out. `b` points to `a` beside it, and the
  // one-entry `leftOut` would not match if it were skipped too.
  await symlink("/etc/hosts", join(copy, "hosts"));
  await symlink("a", join(copy, "b"));
  const leftOut = [{ path: "hosts", reason: "symlink" }];
  expect(await delivery.commit(threadId, { unasked: true })).toMatchObject({ results: [{ skipped: leftOut }] });
  expect(await state()).toMatchObject([{ uncommitted: false, leftOut }]);
  await change(copy, { hosts: null });
  expect(await state()).toMatchObject([{ uncommitted: false, leftOut: [] }]);
});

test("while a hook runs, others use the folder, and closing the application ends it", async () => {
  const { controller, copy, delivery, root, state, threadId } = await deliveredThread({ "": { a: "1\n" } });
  const folder = await temporaryFolder();
  const text = `#!/bin/sh\ntouch ${folder}/begun; while [ ! -e ${folder}/end ]; do sleep 0.05; done\n`;
  await putFile(root, ".git/hooks/pre-commit", { text, mode: 0o755 });
  await change(copy, { a: "2\n" });
  const begun = () => expect.poll(() => existsSync(join(folder, "begun"))).toBe(true);
  const first = delivery.commit(threadId);
  await begun();
  expect(await state()).toMatchObject([{ uncommitted: true, isCommitting: true }]);
  const { projectId } = controller.threads.get(threadId);
  expect(await controller.projectFolderOperation(projectId, () => "free")).toBe("free");
  await writeFile(join(folder, "end"), "");
  expect(await first).toMatchObject({ results: [{ status: "committed" }] });
  expect(await state()).toMatchObject([{ uncommitted: false, isCommitting: false }]);

  await change(copy, { a: "3\n" });
  // A leftover `end` would let the hook finish at once, and a leftover `begun` would end the poll
  // before the hook runs.
  for (const name of ["begun", "end"]) await change(folder, { [name]: null });
  // The expectation is attached before closing, so the rejection never goes unhandled.
  const second = expect(delivery.commit(threadId)).rejects.toThrow();
  await begun();
  // Nobody writes `end` this time: closing aborts the signal that the commit was given.
  await controller.close();
  await second;
});
