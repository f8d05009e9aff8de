/*
 * Commits a thread's copy through delivery with the write limit mocked away: first with no hooks,
 * then with a filter configured, then with a pre-commit hook.
 */
import { expect, test, vi } from "vitest";
import { change, deliveredThread } from "#test/delivered-thread.ts";
import { putFile } from "#test/thread-copy.ts";

vi.mock(import("#lib/agent-engines/engine/place-limit.ts"), async (original) => ({
  ...(await original()),
  writeLimit: async () => null,
}));

test("where nothing limits hooks, they run over an agent's work only for a person who asks", async () => {
  const { copy, delivery, git, root, state, threadId } = await deliveredThread({ "": { a: "1\n" } });
  await change(copy, { a: "2\n" });
  expect(await delivery.commit(threadId, { unasked: true })).toMatchObject({ results: [{ status: "committed" }] });

  // A configured filter alone gets the unasked commit refused. It is unset again before the hook
  // is added, so that the later refusals are due to the hook.
  git("", "config", "filter.secret.clean", "false");
  await change(copy, { a: "encrypted\n" });
  expect(await delivery.commit(threadId, { unasked: true })).toMatchObject({ results: [{ status: "refused" }] });
  git("", "config", "--unset", "filter.secret.clean");

  // The hook adds a file of its own, so `ran` among the committed files proves that it ran.
  await putFile(root, ".git/hooks/pre-commit", { text: "#!/bin/sh\necho ran >>ran\ngit add ran\n", mode: 0o755 });
  await change(copy, { a: "3\n" });
  const refused = { status: "refused", message: expect.stringContaining("press “Commit again”") };
  // One commit is marked as unasked, the other names a run; neither counts as the person asking,
  // which the bare call below does.
  for (const options of [{ unasked: true }, { runId: crypto.randomUUID(), given: { subject: "Sell" } }])
    expect(await delivery.commit(threadId, options)).toMatchObject({ results: [refused] });
  expect(await state()).toMatchObject([{ uncommitted: true, refusal: refused }]);
  expect(await delivery.commit(threadId)).toMatchObject({
    results: [{ status: "committed", commit: { files: [{ path: "a" }, { path: "ran" }] } }],
  });
});
