/*
 * Drives a WorkerClient against fake child processes and a fake clock, covering its start,
 * restarts, requests, keychain answers, notifications and close. A test speaks for the controller
 * with say() and exit(), moves time with later(), and then looks at the client's status or at what
 * the child received. The client spawns its first child while it is being created, so a child is
 * there to talk to at once. Restart delays and limits are checked to the millisecond in places, so
 * a changed timeout in the client shows up here as a failing test.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { ControllerStatus } from "#ipc/controller-status.ts";
import { FakeChild } from "#test/fake-child.ts";
import { WorkerClient } from "./worker-client.ts";

const SECOND = 1_000;
const READY = { ready: true };

// The fake clock has to be in place before a client exists, because the client arms its start
// deadline as soon as it is created. A deadline on the real clock would not move with later().
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A client with every child that it started so far. */
function startClient(options: Partial<ConstructorParameters<typeof WorkerClient>[0]> = {}) {
  // The list grows with each restart, and child() looks up the newest entry at the moment of the
  // call. A test that still needs an earlier child after a restart has to keep its own reference.
  const children: FakeChild[] = [];
  const log = vi.fn();
  const spawn = () => {
    children.push(new FakeChild());
    return children.at(-1)!;
  };
  // The options come last, so a test can replace spawn. Then children stays empty and child()
  // gives undefined.
  const client = new WorkerClient({ spawn, log, ...options });
  const states: ControllerStatus["state"][] = [];
  // A listener hears changes from here on, not the status at the time it subscribes, so the list
  // does not begin with the state of the first start.
  client.onStatus((status) => states.push(status.state));
  return { client, children, states, log, child: () => children.at(-1)! };
}

function connectedClient(options?: Parameters<typeof startClient>[0]) {
  const started = startClient(options);
  started.child().say(READY);
  return started;
}

/** Follows a promise so that its failure is no unhandled one while timers run. */
function outcome(promise: Promise<unknown>) {
  // The object stays empty while the promise is pending, which is how tests check that a request
  // still waits. Of an error it keeps the message and the acceptance, so comparisons do not depend
  // on the error's class.
  const seen: { value?: unknown; error?: unknown } = {};
  promise.then(
    (value) => Object.assign(seen, { value }),
    (error) => Object.assign(seen, { error: { message: error.message, acceptance: error.acceptance } }),
  );
  return seen;
}

/**
 * The async variant also lets promise callbacks run between timers. Even later() without a delay
 * is therefore needed after a request or reply, before its effect can be seen.
 */
const later = (ms = 0) => vi.advanceTimersByTimeAsync(ms);

describe("start", () => {
  // Each delay counts from the message before it, not from the start. In the 250 s case READY
  // comes at 269 s, which is past the first 20 s but within the 300 s that the migration got at 19
  // s. In the last case the messages come at 1, 2 and 3 ms; the deadline set at 2 ms ends at
  // 20,002 ms, and READY at 20,003 ms is too late because the second migration gained nothing.
  test.each<[string, [number, unknown][], ControllerStatus["state"]]>([
    ["ready within 20 s", [[19_999, READY]], "connected"],
    ["silent for 20 s", [[20_000, READY]], "disconnected"],
    [
      "migrating for 250 s",
      [
        [19 * SECOND, { startup: "migration" }],
        [250 * SECOND, READY],
      ],
      "connected",
    ],
    [
      "migrating for more than 300 s",
      [
        [1, { startup: "migration" }],
        [300 * SECOND, READY],
      ],
      "disconnected",
    ],
    [
      "slow after its migration",
      [
        [1, { startup: "migration" }],
        [SECOND, { startup: "starting" }],
        [20 * SECOND, READY],
      ],
      "disconnected",
    ],
    [
      "starting without a migration",
      [
        [19 * SECOND, { startup: "starting" }],
        [SECOND, READY],
      ],
      "disconnected",
    ],
    [
      "announcing a second migration",
      [
        [1, { startup: "migration" }],
        [1, { startup: "starting" }],
        [1, { startup: "migration" }],
        [20 * SECOND, READY],
      ],
      "disconnected",
    ],
  ])("a controller that is %s", async (_name, messages, expected) => {
    const { client, child } = startClient();
    const first = child();
    // A child that died when killed would move the status on to recovering. Kept alive, it leaves
    // the client disconnected, and its late READY is still delivered, which must not connect it
    // again.
    first.diesWhenKilled = false;
    for (const [delay, message] of messages) {
      await later(delay);
      first.say(message);
    }
    expect(client.status.state).toBe(expected);
    expect(first.killed).toBe(expected === "disconnected");
  });

  test("a controller that was too late is replaced once it is gone", async () => {
    const { client, children, states } = startClient();
    // The request was never sent to the child, so its failure says "rejected": nothing can have
    // been applied, and it may be repeated without doubt.
    const waiting = outcome(client.request("getInstallation", {}));
    await later(20 * SECOND);
    expect(waiting.error).toEqual({ message: "The local controller did not start in time.", acceptance: "rejected" });
    await later(500);
    expect(children).toHaveLength(2);
    // Two entries of recovering are two separate announcements, since the list keeps the state and
    // drops the other fields.
    expect(states).toEqual(["disconnected", "recovering", "recovering"]);
  });

  test("a controller that cannot be started is tried again, and the reason is logged", async () => {
    // The first call already throws while the client is being created, and that must not reach the
    // creator. Retries follow after 500, 1,500 and 4,000 ms, 6 s in total, so 10 s cover all four
    // calls. The generation stays 0 because no child ever came to be.
    const spawn = vi.fn(() => {
      throw new Error("no such program");
    });
    const { client, log } = startClient({ spawn });
    await later(10 * SECOND);
    expect(spawn).toHaveBeenCalledTimes(4);
    expect(client.status).toEqual({ state: "disconnected", generation: 0, attempt: 3, canRetry: true });
    expect(log).toHaveBeenCalledWith("The local controller could not start.", new Error("no such program"));
  });

  test("why a controller could not open its data is told until one could", async () => {
    const { client, child } = startClient();
    const problem = "The disk is full. Free some space, then try again.";
    child().say({ startupFailed: problem });
    child().exit(1);
    expect(client.status).toMatchObject({ state: "recovering", problem });
    // The second child runs by now but has said nothing. The problem must outlast both the exit
    // and the new start, and go away with READY.
    await later(500);
    expect(client.status).toMatchObject({ state: "recovering", problem });
    child().say(READY);
    expect(client.status).not.toHaveProperty("problem");
  });

  test("a controller that can never open its data is not started again, nor offered to be", async () => {
    const { client, children, child } = startClient();
    const problem = "A newer version of Tarnwick wrote your data.";
    child().say({ startupFailed: problem, isLasting: true });
    child().exit(1);
    await later(10 * SECOND);
    // Asking for a retry changes nothing here: the attempt stays 0, no start is planned, and the
    // problem remains for the window to show.
    expect(client.retry()).toEqual({ state: "disconnected", generation: 1, attempt: 0, canRetry: false, problem });
    expect(children).toHaveLength(1);
  });
});

describe("restart", () => {
  test("a controller that keeps failing is started four times, then on request", async () => {
    const { client, children, child } = startClient();
    // These are the waits before the second, third and fourth child. Each round checks that
    // nothing has started 1 ms before the wait ends and that a child is there when it does.
    for (const delay of [500, 1_500, 4_000]) {
      child().say(READY);
      // One second short of the 30 s that would renew the budget, so being connected for a while
      // does not reset the attempts and the delays keep growing.
      await later(29 * SECOND);
      child().exit(1);
      const started = children.length;
      await later(delay - 1);
      expect(children).toHaveLength(started);
      await later(1);
      expect(children).toHaveLength(started + 1);
    }
    child().exit(1);
    await later(60 * SECOND);
    expect(children).toHaveLength(4);
    expect(client.status).toEqual({ state: "disconnected", generation: 4, attempt: 3, canRetry: true });

    // A request from outside begins a fresh budget at attempt 1. Asking again while that start is
    // still pending must not use up a second attempt.
    expect(client.retry()).toMatchObject({ state: "recovering", attempt: 1 });
    expect(client.retry().attempt).toBe(1);
    await later(500);
    expect(children).toHaveLength(5);
  });

  test("30 s of running renew the budget", async () => {
    const { client, child } = connectedClient();
    child().exit(1);
    await later(500);
    child().say(READY);
    expect(client.status.attempt).toBe(1);
    await later(29 * SECOND);
    // Saying READY again must not start the 30 s over. They count from the first READY, so 29 s
    // plus 1 s are enough to bring the attempt back to 0.
    child().say(READY);
    await later(SECOND);
    expect(client.status.attempt).toBe(0);
  });

  test("nothing restarts while recovery is suspended", async () => {
    const { client, children, child } = connectedClient();
    client.suspendRecovery();
    child().exit(0);
    await later(60 * SECOND);
    expect(client.status).toMatchObject({ state: "disconnected", canRetry: false });
    expect(children).toHaveLength(1);

    client.resumeRecovery();
    // The second call must not plan another start: the attempt stays 1, and 500 ms later there is
    // one new child, not two.
    client.resumeRecovery();
    expect(client.status).toMatchObject({ state: "recovering", attempt: 1 });
    await later(500);
    expect(children).toHaveLength(2);
  });

  test("a controller that outlived a suspension still renews the budget", async () => {
    const { client, child } = connectedClient();
    child().exit(1);
    await later(500);
    child().say(READY);
    // The child keeps running through both calls. If suspending dropped the count towards 30 s
    // without resuming it, the attempt would stay at 1.
    client.suspendRecovery();
    client.resumeRecovery();
    await later(30 * SECOND);
    expect(client.status.attempt).toBe(0);
  });

  test("a listener that fails keeps nobody else from the status", () => {
    const { client, child, states } = startClient();
    // The broken listener is registered between two working ones. The two entries in states come
    // from the one before it and the one after it.
    const stop = client.onStatus(() => {
      throw new Error("broken");
    });
    client.onStatus((status) => states.push(status.state));
    child().say(READY);
    expect(states).toEqual(["connected", "connected"]);
    stop();
  });
});

describe("requests", () => {
  test("wait for the controller, and are answered in any order", async () => {
    const { client, child } = startClient();
    const first = outcome(client.request("getSetting", { key: "a" }));
    // During the first start a change waits just as a read does. After a controller was lost,
    // changes are refused instead, as a later test shows.
    const second = outcome(client.request("setSetting", { key: "b", value: 1 }, { mutation: true }));
    await later();
    expect(child().received).toEqual([]);
    child().say(READY);
    await later();
    // Ids count up from 0 in the order of the requests. The mutation option stays in the client
    // and is not part of the message.
    expect(child().received.map(({ message }) => message)).toEqual([
      { id: 0, request: { type: "operation", operation: "getSetting", input: { key: "a" } } },
      { id: 1, request: { type: "operation", operation: "setSetting", input: { key: "b", value: 1 } } },
    ]);
    child().say({ id: 1, reply: { ok: false, error: "Setting value is too large.", acceptance: "rejected" } });
    child().say({ id: 0, reply: { ok: true, value: { found: false } } });
    await later();
    expect(first.value).toEqual({ found: false });
    expect(second.error).toEqual({ message: "Setting value is too large.", acceptance: "rejected" });
  });

  test("a read is given up after its limit and a change never", async () => {
    const { client, child } = connectedClient();
    const read = outcome(client.request("listThreads", {}));
    const slowRead = outcome(client.request("dbRows", {}, { timeoutMs: 150 * SECOND }));
    // The limit of 1 ms is ignored because this is a change: giving up on it would leave open
    // whether it was applied.
    const change = outcome(client.request("startThread", {}, { mutation: true, timeoutMs: 1 }));
    await later(30 * SECOND);
    expect(read.error).toEqual({ message: "The local controller took too long to answer.", acceptance: undefined });
    expect(slowRead).toEqual({});
    await later(3_600 * SECOND);
    expect(change).toEqual({});

    // Request 0 has already failed, so its late reply is dropped. The next request gets id 3 and
    // not a freed one; with a reused id, a late reply could settle the wrong request.
    child().say({ id: 0, reply: { ok: true, value: "late" } });
    const next = outcome(client.request("listThreads", {}));
    await later();
    expect(child().last).toMatchObject({ id: 3 });
    expect(next).toEqual({});
  });

  test("one too many fails at once and leaves the others alone", async () => {
    const { client, child } = connectedClient();
    // 256 requests may wait at a time, and the next one is refused without being queued. Each
    // reply below carries its own id as value, so a mix-up among the ids 0 to 255 would show.
    const accepted = Array.from({ length: 256 }, () => outcome(client.request("listThreads", {})));
    await later();
    await expect(client.request("listThreads", {})).rejects.toThrow("The local controller is busy. Try again.");
    for (const id of accepted.keys()) child().say({ id, reply: { ok: true, value: id } });
    await later();
    expect(accepted.map(({ value }) => value)).toEqual([...accepted.keys()]);
  });

  test("that wait for a reply when the controller exits may have been applied", async () => {
    const { client, child } = connectedClient();
    const change = outcome(client.request("startThread", {}, { mutation: true }));
    // This lets the request reach the child before the exit. From then on the controller may have
    // acted on it, hence "unknown" instead of "rejected".
    await later();
    child().exit(1);
    await later();
    expect(change.error).toEqual({
      message: "The local controller stopped. Check the result before trying the action again.",
      acceptance: "unknown",
    });
  });

  test("while the controller restarts, what only reads waits and changes are refused", async () => {
    const { client, child } = connectedClient();
    child().exit(1);
    const refusal = {
      message: "The local controller is disconnected. Wait for recovery, then try again.",
      acceptance: "rejected",
    };
    // In the 500 ms without a child even a read is refused. Once the next child is starting, reads
    // wait for READY, and so does setCloseMode although it is marked as a mutation.
    const early = outcome(client.request("listThreads", {}));
    await later(500);
    const read = outcome(client.request("listThreads", {}));
    const change = outcome(client.request("startThread", {}, { mutation: true }));
    const closeMode = outcome(client.request("setCloseMode", { mode: "quit" }, { mutation: true }));
    child().say(READY);
    await later();
    expect(early.error).toEqual(refusal);
    expect(change.error).toEqual(refusal);
    // The refused requests took no id, so the read has 0 and the close mode has 1.
    child().say({ id: 0, reply: { ok: true, value: [] } });
    child().say({ id: 1, reply: { ok: true, value: null } });
    await later();
    expect([read, closeMode]).toEqual([{ value: [] }, { value: null }]);
  });

  test("that cannot be sent fail with the reason", async () => {
    const { client } = connectedClient();
    // A function cannot pass through structured cloning, so sending throws. That error has to
    // reject this request instead of leaving it waiting for a reply.
    await expect(client.request("listThreads", () => {})).rejects.toThrow("could not be cloned");
  });

  test("ports go only to a connected controller", () => {
    const { client, child } = startClient();
    expect(() => client.send({ stream: {} }, [])).toThrow("The local controller is disconnected.");
    child().say(READY);
    client.send({ stream: {} }, []);
    expect(child().last).toEqual({ stream: {} });
  });
});

describe("keychain requests", () => {
  const ID = "9b2f6a10-0000-4000-8000-00000000000a";
  // The controller picks this id, and the reply must carry it back so that the controller can
  // match the two.
  const unlock = { hostRequest: { id: 7, type: "unlockMcpCredential", connectionId: ID } };
  const refused = (id: number, reason: string) => ({ hostReply: { id, ok: false, reason } });
  const MCP_REFUSED = "Tarnwick could not unlock this MCP connection’s credentials.";

  // An answer passes if it fits the schema for this type of request, a refusal by main included.
  // Anything else turns into the fixed refusal text, so neither the misplaced token nor the
  // error's "secret" gets through to the child or the log.
  test.each<[string, () => unknown, unknown]>([
    ["an answer", () => ({ ok: true, credential: "secret" }), { hostReply: { id: 7, ok: true, credential: "secret" } }],
    ["main's own refusal", () => ({ ok: false, reason: "Locked." }), refused(7, "Locked.")],
    ["an answer that is too long", () => ({ ok: true, credential: "x".repeat(150_001) }), refused(7, MCP_REFUSED)],
    ["an answer of another type", () => ({ ok: true, token: "secret" }), refused(7, MCP_REFUSED)],
    ["a handler's failure", () => Promise.reject(new Error("secret")), refused(7, MCP_REFUSED)],
  ])("%s", async (_name, answer, reply) => {
    const { client, child, log } = connectedClient();
    // The cast lets the table hold answers that the handler's type would not allow.
    client.serveMcpCredentials(answer as never);
    child().say(unlock);
    await later();
    expect(child().last).toEqual(reply);
    expect(log).not.toHaveBeenCalled();
  });

  // What decides is whether the id can be read: with id 3 even an unknown type gets a reply, while
  // 1.5 is no usable id and nothing is sent.
  test.each<[string, unknown, unknown]>([
    ["without a handler", unlock, refused(7, MCP_REFUSED)],
    [
      "of an unknown type",
      { hostRequest: { id: 3, type: "open" } },
      refused(3, "The keychain request could not be read."),
    ],
    ["without a readable id", { hostRequest: { ...unlock.hostRequest, id: 1.5 } }, undefined],
  ])("a request %s", async (_name, request, reply) => {
    const { child } = connectedClient();
    child().say(request);
    await later();
    expect(child().last).toEqual(reply);
  });

  test("an answer never reaches a controller that did not ask", async () => {
    const { client, children, child } = connectedClient();
    const answer = Promise.withResolvers<{ ok: true; credential: string }>();
    client.serveMcpCredentials(() => answer.promise);
    child().say(unlock);
    child().exit(1);
    // By now the second child is running. The answer then arrives for a request of the first one,
    // and it must go to neither.
    await later(500);
    answer.resolve({ ok: true, credential: "secret" });
    await later();
    expect(children.map(({ received }) => received)).toEqual([[], []]);
  });
});

test("well-formed notifications are passed on, and a failure to show one stays in main", () => {
  const { client, child } = connectedClient();
  const notification = {
    type: "notification",
    title: "Done",
    body: "",
    subject: null,
    anchor: null,
    requireInteraction: false,
  };
  const show = vi.fn(() => {
    throw new Error("no notifications here");
  });
  child().say({ hostEvent: notification });
  // The event before this line had no listener and is not kept for later. Of the two after it, the
  // one with an empty title is malformed, while an empty body is fine, so show is called once.
  client.onHostEvent(show);
  child().say({ hostEvent: { ...notification, title: "" } });
  child().say({ hostEvent: notification });
  expect(show.mock.calls).toEqual([[notification]]);
});

describe("close", () => {
  test("ends the controller once it has acknowledged, and what waits may have been applied", async () => {
    const { client, child, children } = connectedClient();
    const change = outcome(client.request("startThread", {}, { mutation: true }));
    await later();
    const closed = client.close();
    expect(client.close()).toBe(closed);
    await expect(client.request("listThreads", {})).rejects.toThrow("The local controller is closing.");
    expect(child().last).toEqual({ id: 1, request: { type: "close" } });
    // The child outlives its kill, which shows that close() is done after the acknowledgement and
    // the kill and does not wait for the exit. A failed acknowledgement counts as well.
    child().diesWhenKilled = false;
    child().say({ id: 1, reply: { ok: false, error: "A closer failed." } });
    await closed;
    await later();
    expect(child().killed).toBe(true);
    expect(change.error).toEqual({ message: "The local controller closed.", acceptance: "unknown" });

    // An exit after closing must not count as a crash, and resuming recovery must not bring a
    // closed client back.
    child().exit(null);
    client.resumeRecovery();
    await later(60 * SECOND);
    expect(children).toHaveLength(1);
    expect(client.status).toMatchObject({ state: "disconnected", canRetry: false });
  });

  test("kills a controller that does not answer within its limit", async () => {
    const { client, child } = connectedClient();
    const closed = client.close();
    // The limit is 11,250 ms, so the child is still alive 1 ms before it. The promise fulfils even
    // though no acknowledgement came.
    await later(11_249);
    expect(child().killed).toBe(false);
    await later(1);
    expect(child().killed).toBe(true);
    await closed;
  });

  test("does not wait for a controller that has exited", async () => {
    const { client, child } = connectedClient();
    const closed = client.close();
    // The exit takes the place of the acknowledgement. Without that, close() would hang until its
    // limit and then kill a process that is already gone.
    child().exit(0);
    await closed;
    expect(child().killed).toBe(false);
  });
});
