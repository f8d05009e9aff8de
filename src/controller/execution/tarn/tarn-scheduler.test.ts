/*
 * Checks with looks 1 ms apart that they never overlap, go on after failures, and are waited for
 * by `close`.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryController } from "#test/temporary-controller.ts";
import { TarnScheduler } from "./tarn-scheduler.ts";

test("a look that takes long is joined by the next ones, and waited for at the end", async () => {
  const controller = await temporaryController();
  const looks: PromiseWithResolvers<void>[] = [];
  const dispatch = vi.fn(() => {
    looks.push(Promise.withResolvers());
    return looks.at(-1)!.promise;
  });
  const log = vi.fn();
  const scheduler = new TarnScheduler({ controller, turns: { dispatch }, log, intervalMs: 1 });
  onTestFinished(() => scheduler.close());
  // Only the first look fails here; later ones reach the real method.
  const materialize = vi.spyOn(controller.tarnAutonomy, "materialize").mockImplementationOnce(() => {
    throw new Error("The disk is full.");
  });
  scheduler.start();
  const first = scheduler.tick();
  expect(scheduler.tick()).toBe(first);
  // Messages are answered also when no review can be looked for.
  expect([dispatch.mock.calls.length, log.mock.calls.length]).toEqual([1, 1]);
  // The failed look must clear itself away, or the timer would join it forever and `materialize`
  // would not be called again.
  looks[0]!.reject(new Error("The disk is full."));
  await vi.waitFor(() => expect(materialize).toHaveBeenCalledTimes(2));

  let isClosed = false;
  const closing = scheduler.close().then(() => {
    isClosed = true;
  });
  // Resolves at once after the close, although the second look still hangs.
  await scheduler.tick();
  expect(isClosed).toBe(false);
  looks.at(-1)!.resolve();
  await closing;
  await scheduler.tick();
  expect(looks).toHaveLength(2);
});
