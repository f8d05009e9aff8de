/*
 * Tests the order of steps when the application quits, restarts into an update or takes that
 * restart back, and then the drain by itself. The helpers build the real lifecycle and shutdown
 * from steps that write their names into `did`, so a test compares one list for order, repeats and
 * omissions. Log messages land in the same list. Time is faked, so limits of seconds pass only
 * when `later` moves the clock.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { TimeLimit } from "#shared/time-limit.ts";
import { createLifecycle } from "./lifecycle.ts";
import { createShutdown } from "./shutdown.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const never = () => new Promise<never>(() => {});
/**
 * Even with 0 ms this lets pending promise callbacks run, which is how a test gets past the awaits
 * in the code.
 */
const later = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

/** A lifecycle that writes down what it does. */
function lifecycle(steps: Partial<Parameters<typeof createLifecycle>[0]> = {}) {
  const did: string[] = [];
  const step = (name: string) => () => void did.push(name);
  const created = createLifecycle({
    shutdown: async () => step("drain")(),
    suspendRecovery: step("suspend"),
    resumeRecovery: step("resume"),
    setCloseMode: async (mode) => step(`mode ${mode}`)(),
    finish: step("finish"),
    openWindow: step("open window"),
    // Keeps the message and leaves out the error, which is the second argument.
    log: (message) => did.push(message),
    ...steps,
  });
  const quit = () => {
    const veto = vi.fn();
    created.onBeforeQuit({ veto });
    // True means that the quit was held back.
    return veto.mock.calls.length > 0;
  };
  return { ...created, did, quit };
}

describe("quit", () => {
  test("is held back until the one drain is over", async () => {
    const drain = Promise.withResolvers<void>();
    const shutdown = vi.fn(() => drain.promise);
    const { quit, did } = lifecycle({ shutdown });
    expect([quit(), quit()]).toEqual([true, true]);
    await later();
    // Recovery is suspended at once, while "finish" waits for the drain. "drain" is absent because
    // this test puts its own `shutdown` in place.
    expect(did).toEqual(["suspend"]);
    drain.resolve();
    await later();
    expect(did).toEqual(["suspend", "finish"]);
    expect(shutdown).toHaveBeenCalledOnce();
    // After the drain a quit must go through without a veto, or the application could never end.
    expect(quit()).toBe(false);
  });

  test("happens even when the drain fails", async () => {
    const { quit, did } = lifecycle({ shutdown: () => Promise.reject(new Error("stuck")) });
    quit();
    await later();
    expect(did).toEqual(["suspend", "Quit: the drain failed.", "finish"]);
  });

  test("waits for the controller to take up update mode", async () => {
    const { beginUpdateRestart, quit, did } = lifecycle({ setCloseMode: never });
    void beginUpdateRestart();
    quit();
    // One millisecond short of the default limit of 3,000 ms for the controller's answer.
    await later(2_999);
    // One "suspend" comes from the update restart and one from the quit, which now waits for the
    // pending update mode.
    expect(did).toEqual(["suspend", "suspend"]);
    await later(1);
    expect(did.slice(2)).toEqual(["Update restart: the controller did not accept update mode.", "drain", "finish"]);
  });
});

describe("an update restart", () => {
  test("is prepared once, and again after it was taken back", async () => {
    const { beginUpdateRestart, cancelUpdateRestart, did } = lifecycle();
    expect(beginUpdateRestart()).toBe(beginUpdateRestart());
    // Both calls wait for the same pending update. The first to go on clears it, so the second
    // finds it changed and returns. The later third call finds nothing pending. Hence "mode quit",
    // "resume" and "open window" appear once each.
    await Promise.all([cancelUpdateRestart(), cancelUpdateRestart()]);
    await cancelUpdateRestart();
    expect(did).toEqual(["suspend", "mode update", "suspend", "mode quit", "resume", "open window"]);
    await beginUpdateRestart();
    expect(did.slice(6)).toEqual(["suspend", "mode update"]);
  });

  test("is not taken back from a quit", async () => {
    const { beginUpdateRestart, cancelUpdateRestart, quit, did } = lifecycle();
    await beginUpdateRestart();
    quit();
    await cancelUpdateRestart();
    await later();
    // No "mode quit" and no "resume": once a quit has begun, taking the update back does nothing.
    expect(did).toEqual(["suspend", "mode update", "suspend", "drain", "finish"]);
  });

  test.each([
    ["a quit", "quit"],
    ["another update restart", "beginUpdateRestart"],
  ] as const)("that is taken back leaves recovery suspended for %s", async (_name, next) => {
    const accepted = Promise.withResolvers<void>();
    const { did, ...created } = lifecycle({
      // Update mode is accepted at once, but the return to quit mode hangs until the test allows
      // it. That opens the gap in which the next step begins.
      setCloseMode: (mode) => (mode === "quit" ? accepted.promise : Promise.resolve()),
    });
    await created.beginUpdateRestart();
    const cancelled = created.cancelUpdateRestart();
    await later();
    void created[next]();
    accepted.resolve();
    await cancelled;
    // The cancel looks again after its wait and must leave recovery alone, since the newer step
    // relies on it being suspended.
    expect(did).not.toContain("resume");
  });
});

describe("the drain", () => {
  const drain = (steps: Partial<Parameters<typeof createShutdown>[0]>) => {
    const did: string[] = [];
    const step = (name: string) => async () => void did.push(name);
    const shutdown = createShutdown({
      closeStreams: step("streams"),
      flushStorage: step("storage"),
      closeController: step("controller"),
      log: (message) => did.push(message),
      ...steps,
    });
    return { shutdown, did };
  };

  test("runs once and in order", async () => {
    const { shutdown, did } = drain({});
    expect(shutdown()).toBe(shutdown());
    await shutdown();
    expect(did).toEqual(["streams", "storage", "controller"]);
  });

  test("goes on after a failure", async () => {
    // Throws at once instead of returning a rejected promise, so this also covers steps that fail
    // before they give a promise.
    const fail = () => {
      throw new Error("broken");
    };
    const { shutdown, did } = drain({ closeStreams: fail, flushStorage: fail, closeController: fail });
    await shutdown();
    expect(did).toEqual([
      "Shutdown: closing streams failed.",
      "Shutdown: flushing storage failed.",
      "Shutdown: the controller failed to close.",
    ]);
  });

  test("does not wait for ever for what pages store", async () => {
    const { shutdown, did } = drain({ flushStorage: never });
    void shutdown();
    // The limit for flushing is 5,000 ms. After it the controller must still be closed.
    await later(5_000);
    expect(did).toEqual(["streams", "Shutdown: flushing storage failed.", "controller"]);
  });

  test("says so when the controller does not close in time, though the close gives up at the same moment", async () => {
    // Both timers are due at the same moment. The drain's limit is set before the step begins, so
    // it fires first and the late close is reported. Were it set afterwards, the close would seem
    // to be in time.
    const closeController = () => new Promise<void>((resolve) => void new TimeLimit(11_250, resolve));
    const { shutdown, did } = drain({ closeController });
    void shutdown();
    await later(11_250);
    await shutdown();
    expect(did).toEqual(["streams", "storage", "Shutdown: the controller did not close in time."]);
  });
});
