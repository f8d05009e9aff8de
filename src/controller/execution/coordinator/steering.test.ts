/*
 * Drives `acceptNow` on prompts queued behind a run at work, with a mock in place of the engine
 * that records each token. The queue's state builds up from step to step, so the order of the
 * steps matters: what stands in the way of one call is set up by the lines just before it.
 */
import { expect, test, vi } from "vitest";
import { stagedFile } from "#test/runs.ts";
import { atWork, temporaryRunSide, worksOn } from "#test/temporary-run-side.ts";
import { insertAttachmentRows } from "../../storage/attachments.ts";
import { Steering } from "./steering.ts";

test("a prompt is taken now as often as the person asks, unless another one stands in the way", async () => {
  const side = await temporaryRunSide();
  const { bus, coordinator, database, runs } = side;
  const run = side.startThread(...worksOn);
  coordinator.kick(run.threadId);
  await atWork(side, run);
  const answer = vi.fn(async (_runId: string, _generation: number, _token: string) => {});
  const seesPictures = vi.fn(() => true);
  const steering = new Steering({ runs, engine: { answer }, bus, coordinator, seesPictures, log() {} });
  const [first, second] = [side.submit(run.threadId, []), side.submit(run.threadId, [])];
  for (const { id } of [first, second]) runs.moveQueuedPrompt(id, "current_work");

  // Both calls succeed although `first` was queued earlier, since a waiting prompt that could be
  // taken too is no obstacle. Each call adds a fresh UUID, hence two different tokens for one
  // prompt.
  for (const _ of [1, 2]) expect(await steering.acceptNow(second.id)).toEqual({ ok: true });
  const tokens = answer.mock.calls.map(([, , token]) => token);
  expect(new Set(tokens).size).toBe(2);
  for (const token of tokens) expect(token).toMatch(`steer-now:${second.id}`);

  // A held prompt blocks those behind it. Once the update gives the hold back, `second` may pass,
  // but the new text makes `first` its own obstacle.
  const { holdToken } = runs.holdQueuedPrompt(first.id);
  await expect(steering.acceptNow(second.id)).rejects.toThrow("An earlier prompt stands in the way.");
  runs.updateQueuedPrompt(first.id, holdToken, "/goal Sell hats");
  expect(await steering.acceptNow(second.id)).toEqual({ ok: true });
  await expect(steering.acceptNow(first.id)).rejects.toThrow("This guidance needs a turn of its own.");

  const picture = side.submit(run.threadId, []);
  runs.moveQueuedPrompt(picture.id, "current_work");
  insertAttachmentRows(database, picture.id, [stagedFile("image/png")]);
  expect(await steering.acceptNow(picture.id)).toEqual({ ok: true });
  // Same prompt and same attachment: only the engine's answer about pictures turns it from
  // acceptable into one that needs its own turn.
  seesPictures.mockReturnValue(false);
  await expect(steering.acceptNow(picture.id)).rejects.toThrow("This guidance needs a turn of its own.");
});
