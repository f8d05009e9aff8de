/*
 * Drives a real controller through its message channel, as main would, with only the channel, the
 * ports and the run side faked. Requests go in through the captured listener, and replies are
 * found by id among the posted messages. The tests cover stream hand-overs, a failing run side,
 * the ways a shutdown is answered, and timing output. Each test has its own data folder, so
 * closing one controller does not touch the next.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { ParentChannel, Port } from "#platform/types.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import type { Execution } from "../execution/execution.ts";
import type { WorkerOptions } from "./worker.ts";
import { startWorker } from "./worker.ts";

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

const threadId = "6f6a1d52-3b07-4b9e-9d2c-0a8f4f1f2b11";

/** A worker inside the test, with main's end of its channel. */
async function serve(options?: WorkerOptions) {
  const posted: { id?: number; reply?: unknown }[] = [];
  let take: (message: unknown, ports: Port[]) => void = () => {};
  const channel: ParentChannel = {
    onGone() {},
    // Cloning copies the message as a real channel would, and throws on what cannot be carried,
    // such as a function. The test of an uncarried result depends on that.
    post: (message) => posted.push(structuredClone(message) as object),
    onMessage: (listener) => {
      take = listener;
    },
  };
  const controller = await startWorker(channel, await temporaryFolder(), options);
  let nextId = 0;
  // The message is taken before the first await, so requests made in one expression arrive in the
  // order written. Throwing inside `waitFor` makes it try again until the reply is there or its
  // time is up.
  const ask = async (request: object) => {
    const id = nextId++;
    take({ id, request }, []);
    return vi.waitFor(() => {
      const message = posted.find((candidate) => candidate.id === id);
      if (!message) throw new Error("No reply yet");
      return message.reply;
    });
  };
  return {
    controller,
    channel,
    posted,
    take: (message: unknown, ports: Port[] = []) => take(message, ports),
    run: (operation: string, input?: unknown) => ask({ type: "operation", operation, input }),
    close: () => ask({ type: "close" }),
  };
}

/** All that the message loop itself asks of the run side. */
function fakeExecution(overrides: Partial<Execution> = {}): Execution {
  // Whatever else a test reaches on the run side is undefined, so it has to be passed as an
  // override, as `runtime` is below.
  return { openStream: vi.fn(), prepareBackupShutdown: () => null, ...overrides } as Partial<Execution> as Execution;
}

function fakePort() {
  return { post: vi.fn(), start: vi.fn(), close: vi.fn(), onMessage: vi.fn(), onClose: vi.fn() } satisfies Port;
}

const unavailable = "Live streams are not available in this controller.";
const directory = { streamId: threadId, spec: { kind: "directory" } };

// The columns are the name, the stream request, whether there is a run side, and the error
// expected on the port, with null for a stream that opens.
test.each([
  ["a good request", directory, true, null],
  ["a malformed spec", { streamId: threadId, spec: { kind: "all" } }, true, "Invalid stream request."],
  ["a field too many", { ...directory, at: 0 }, true, "Invalid stream request."],
  ["a good request without a run side", directory, false, unavailable],
])("a stream hand-over with %s", async (_name, stream, hasExecution, error) => {
  const execution = fakeExecution();
  const worker = await serve(hasExecution ? { startExecution: () => execution } : {});
  const port = fakePort();
  // A hand-over without a port has nowhere to answer. It carries an id so that the check at the
  // end can tell that no reply was posted for it either.
  worker.take({ stream, id: 1 }, []);
  worker.take({ stream }, [port, fakePort()]);
  expect(port.start).toHaveBeenCalledOnce();
  if (error) {
    expect(port.post.mock.calls).toEqual([[{ type: "error", kind: "invalid", message: error }]]);
    expect(port.close).toHaveBeenCalledOnce();
    expect(execution.openStream).not.toHaveBeenCalled();
  } else {
    expect(execution.openStream).toHaveBeenCalledExactlyOnceWith(port, directory.spec);
    await worker.close();
    // After the close the same valid request is refused on its port, although this worker did have
    // a run side.
    worker.take({ stream }, [port]);
    expect(port.post).toHaveBeenCalledWith({ type: "error", kind: "invalid", message: unavailable });
  }
  // Requests made through `ask` count from 0, and at most one close has been asked by now, so id 1
  // can only belong to the message without a port.
  expect(worker.posted.filter((message) => message.id === 1)).toEqual([]);
  await worker.close();
});

test("a run side that fails to start leaves everything else to work", async () => {
  const log = vi.fn();
  const worker = await serve({
    log,
    startExecution() {
      throw new Error("No engine.");
    },
  });
  expect(log.mock.calls).toEqual([["Local execution failed to start; runs are unavailable.", new Error("No engine.")]]);
  expect(await worker.run("streamsAvailable")).toEqual({ ok: true, value: { available: false } });
  await worker.close();
});

test("while a close is under way the closing controller answers, and both closes get one report", async () => {
  const worker = await serve({ log: () => {} });
  const engine = Promise.withResolvers<void>();
  // This closer stays pending until the test rejects it, which holds the close open while the
  // requests below are answered.
  worker.controller.registerCloser("engine", () => engine.promise);
  const closes = [worker.close(), worker.close()];
  expect(await worker.run("setSetting", { key: "a", value: 1 })).toEqual({
    ok: false,
    error: "The local controller is closing.",
    acceptance: "unknown",
  });
  expect(await worker.run("maintenanceShutdown")).toMatchObject({ ok: false, acceptance: "rejected" });

  // A closer that fails does not fail the close: the reply is still ok and names the closer among
  // its failures.
  engine.reject(new Error("Stuck."));
  const report = { ok: true, value: { failures: ["engine"] } };
  expect(await Promise.all(closes)).toEqual([report, report]);
  expect(await worker.run("setSetting", { key: "a", value: 1 })).toEqual({
    ok: false,
    error: "The local controller is closed.",
  });
});

test("neither maintenance nor a quit waits for what only measures", async () => {
  // This promise never settles, so the measurement could not end by itself, and a shutdown that
  // waited for it would hang.
  const runtime = { dockerRoom: () => new Promise<never>(() => {}) } as unknown as Execution["runtime"];
  const worker = await serve({ startExecution: () => fakeExecution({ runtime }) });
  // Deliberately not awaited: it must still be under way when maintenance is asked for, and is
  // then answered with the closing error.
  const measured = worker.run("storageUsage");
  expect(await worker.run("maintenanceShutdown")).toMatchObject({ ok: true });
  expect(await measured).toMatchObject({ ok: false, error: "The local controller is closing." });
});

test("maintenance waits for operations and the run side, and then checks that nothing writes any more", async () => {
  const busy = "Wait for current operations to finish before backing up or restoring app data.";
  const prepareBackupShutdown = vi.fn<Execution["prepareBackupShutdown"]>();
  const worker = await serve({ startExecution: () => fakeExecution({ prepareBackupShutdown }) });

  // Both requests are taken before either is answered, so maintenance meets an operation in
  // progress and is turned down.
  const [, early] = await Promise.all([worker.run("getInstallation"), worker.run("maintenanceShutdown")]);
  expect(early).toEqual({ ok: false, error: busy, acceptance: "rejected" });

  // A synchronous throw refuses the shutdown before anything has begun. It is answered as
  // rejected, and the controller goes on serving, as the `getSetting` after it shows.
  prepareBackupShutdown.mockImplementationOnce(() => {
    throw new Error("A run is active.");
  });
  expect(await worker.run("maintenanceShutdown")).toEqual({
    ok: false,
    error: "A run is active.",
    acceptance: "rejected",
  });
  expect(await worker.run("getSetting", { key: "a" })).toMatchObject({ ok: true });

  // Here the preparation has begun and fails later, so the acceptance is unknown instead of
  // rejected. The second request arrives meanwhile and gets the busy error, with an unknown
  // acceptance as well.
  prepareBackupShutdown.mockReturnValueOnce(() => Promise.reject(new Error("A container is running.")));
  expect(await Promise.all([worker.run("maintenanceShutdown"), worker.run("maintenanceShutdown")])).toEqual([
    { ok: false, error: "A container is running.", acceptance: "unknown" },
    { ok: false, error: busy, acceptance: "unknown" },
  ]);
});

test("a maintenance shutdown that could not close everything keeps main from touching the data", async () => {
  const worker = await serve({ log: () => {} });
  // The same kind of failure leaves an ordinary close ok with a list of failures, but makes a
  // maintenance shutdown fail as a whole.
  worker.controller.registerCloser("engine", () => Promise.reject(new Error("Stuck.")));
  expect(await worker.run("maintenanceShutdown")).toEqual({
    ok: false,
    error: "App data was not copied or replaced because shutdown did not complete. Restart Tarn Local and try again.",
    acceptance: "unknown",
  });
});

test("a result that the channel cannot carry is a failure, not silence", async () => {
  const worker = await serve();
  const post = worker.channel.post;
  // Works for one message only: it puts the real `post` back first, then sends the reply with a
  // function in it, which the clone refuses. The error answer that follows can therefore get
  // through.
  worker.channel.post = (message) => {
    worker.channel.post = post;
    post({ ...(message as object), uncarried: () => {} });
  };
  expect(await worker.run("setSetting", { key: "a", value: 1 })).toEqual({
    ok: false,
    error: "The local controller could not send its answer.",
    acceptance: "unknown",
  });
  await worker.close();
});

// Only the value "1" turns the timing on; "true" leaves it off and gives no lines.
test.each([
  ["1", 2],
  ["true", 0],
])("with TARN_LOCAL_TIMING=%s an operation writes its time, also when it fails", async (value, lines) => {
  vi.stubEnv("TARN_LOCAL_TIMING", value);
  const write = vi.spyOn(process.stderr, "write").mockReturnValue(true);
  const worker = await serve();
  await worker.run("getInstallation");
  // Fails for want of a key, and must write its time all the same.
  await worker.run("getSetting");
  await worker.run("maintenanceShutdown");
  await worker.run("getInstallation");
  const written = write.mock.calls.map(([line]) => line);
  // Three get operations were asked for but two lines are expected, as the one after the shutdown
  // adds none. The pattern leaves `maintenanceShutdown` out of the count.
  expect(written.filter((line) => /^\[op\] get\w+ t=\d{13} \d+ms\n$/.test(String(line)))).toHaveLength(lines);
});
