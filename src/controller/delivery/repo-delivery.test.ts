import { symlink } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { change, deliveredThread } from "#test/delivered-thread.ts";

test("what a commit could not take is told until it is gone", async () => {
  const { copy, delivery, state, threadId } = await deliveredThread({ "": { a: "1\n" } });
  await change(copy, { a: "2\n" });
  await symlink("/etc/hosts", join(copy, "hosts"));
  await symlink("a", join(copy, "b"));
  const leftOut = [{ path: "hosts", reason: "symlink" }];
  expect(await delivery.commit(threadId, { unasked: true })).toMatchObject({ results: [{ skipped: leftOut }] });
  expect(await state()).toMatchObject([{ uncommitted: false, leftOut }]);
  await change(copy, { hosts: null });
  expect(await state()).toMatchObject([{ leftOut: [] }]);
});
