/*
 * Checks which waiting follow-up new pull request activity is folded into, and that the folded
 * prompt and context are both stored.
 */
import { randomUUID } from "node:crypto";
import { expect, test, vi } from "vitest";
import { busyThread } from "#test/runs.ts";

test("pull request activity joins the newest follow-up that waits and is not being edited", async () => {
  const { database, runs, threadId } = await busyThread();
  const followUp = (prompt: string) =>
    database.transaction(() =>
      runs.insertGithubFollowUp(randomUUID(), threadId, { prompt, mode: "implementing" }, { events: [prompt] }),
    );
  const fold = vi.fn(({ prompt }: { prompt: string }) => ({ prompt: `${prompt} and more`, githubContext: [1] }));
  expect(runs.foldIntoQueuedGithubFollowUp(threadId, fold)).toBeNull();
  const [older, newer] = [followUp("Older"), followUp("Newer")];
  expect(newer).toMatchObject({ promptOrigin: "automation", githubContext: { events: ["Newer"] } });

  // Declining leaves the follow-up as it was, so the next fold still starts from the prompt
  // "Newer".
  expect(runs.foldIntoQueuedGithubFollowUp(threadId, () => null)).toBeNull();
  expect(runs.foldIntoQueuedGithubFollowUp(threadId, fold)).toBe(newer.id);
  expect(runs.get(newer.id)).toMatchObject({ intent: { prompt: "Newer and more" }, githubContext: [1] });
  // A held prompt is not free, so the search passes over the newer one although it still waits,
  // and lands on the older.
  runs.holdQueuedPrompt(newer.id);
  expect(runs.foldIntoQueuedGithubFollowUp(threadId, fold)).toBe(older.id);
});
