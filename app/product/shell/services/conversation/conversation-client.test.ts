/*
 * Drives one thread's client against a scripted bridge, covering prompt submission with its
 * retries, transcript batches, loading and the live streams. Fake timers let the waits between
 * retries pass without real time, so a test starts an action, advances the clock and then looks at
 * the result and at the requests the bridge kept. Each test opens its own client through the
 * shared helper, so run generations and actions under way do not leak between tests.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { shallowRef } from "vue";
import type { PreviewPromptContext } from "#shared/preview-browser.ts";
import type { ManualModelSelection } from "#shared/product/model-selection.ts";
import { sleep } from "#shared/waiting.ts";
import { fail, type ScriptedAnswers, scriptedBridge } from "#test/scripted-bridge.ts";
import { type Availability, READY } from "../../base/status/availability.ts";
import { type ConversationOptions, openConversation } from "./conversation-client.ts";
import { createRetrySleep } from "./retry-sleep.ts";
import type { RunRequest } from "./submission.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/**
 * Pads the number to the twelve digits of the last group, so idOf(7) ends in 000000000007 and ids
 * stay distinct and predictable.
 */
const idOf = (number: number) => `3f2504e0-4f89-41d3-9a0c-${String(number).padStart(12, "0")}`;
const threadId = idOf(0);
const runId = idOf(1);
const model: ManualModelSelection = { kind: "model", engineId: "codex:one" };
const preview: PreviewPromptContext = { clientId: idOf(7), activeTabId: "a", tabs: [] };

/**
 * Opens a client that is ready to submit and resolves to one fixed model. The given options are
 * spread last and replace these defaults; a test that passes its own sleep therefore gets an empty
 * waits list.
 */
function open(answers: ScriptedAnswers, options: Partial<ConversationOptions> = {}) {
  const bridge = scriptedBridge(answers);
  const submit = shallowRef<Availability>(READY);
  const waits: number[] = [];
  const client = openConversation(
    {
      bridge,
      readiness: { submit, submitInFolder: shallowRef(READY) } as never,
      resolveSelection: async () => model,
      modelAvailability: () => null,
      sleep(ms, signal) {
        // Notes the wait before it begins, then really sleeps on the fake clock, so the signal can
        // still end it.
        waits.push(ms);
        return sleep(ms, signal);
      },
      ...options,
    },
    threadId,
  );
  return { bridge, client, submit, waits };
}

describe("a submission", () => {
  const request: RunRequest = { runId, prompt: { text: "Open the preview" }, modelSelection: { kind: "auto" } };
  const unknown = () => fail("failed", "The local controller stopped.", "unknown");
  const refused = () => fail("rejected", "This thread is archived.", "rejected");
  const accepted = () => ({ runId, status: "queued" as const });

  // Each row holds the outcomes in order, the expected result and the expected waits. The wait
  // doubles from 200 ms, and the fifth unknown outcome is the last: 200, 400, 800 and 1600 lie
  // between five attempts. When a repeat is refused, the first error is still the one reported,
  // since that refusal does not tell what became of the first attempt.
  test.each([
    [[unknown, unknown, accepted], { runId, status: "queued" }, [200, 400]],
    [[unknown, refused], "The local controller stopped.", [200]],
    [[refused], "This thread is archived.", []],
    [[unknown, unknown, unknown, unknown, unknown], "The local controller stopped.", [200, 400, 800, 1_600]],
  ])("is repeated only while its outcome is unknown (%#)", async (outcomes, expected, expectedWaits) => {
    // Works on a copy, because shift empties the array and the full length is needed for the last
    // check.
    const left = [...outcomes];
    const { client, waits, bridge } = open({ "runs.submit": () => left.shift()!() });
    // The catch is attached before the clock moves; otherwise the rejection would go unhandled
    // while the timers run.
    const outcome = client.runs.submit(request).catch((error: Error) => error.message);
    await vi.runAllTimersAsync();
    expect(await outcome).toEqual(expected);
    expect(waits).toEqual(expectedWaits);
    expect(bridge.requests("runs.submit")).toHaveLength(outcomes.length);
  });

  test("is the same request each time, also when the person sends it again", async () => {
    // The first submit uses up two outcomes, unknown and refused, and fails; the second submit
    // gets the third.
    const outcomes = [unknown, refused, accepted];
    const resolveSelection = vi.fn(async () => model);
    const promptContext = vi.fn(() => preview);
    const { client, bridge } = open(
      { "runs.submit": () => outcomes.shift()!() },
      { resolveSelection, previewTabs: { promptContext } },
    );
    const first = expect(client.runs.submit(request)).rejects.toThrow("The local controller stopped.");
    await vi.runAllTimersAsync();
    await first;
    await client.runs.submit(request);

    const requests = bridge.requests("runs.submit");
    const intent = { prompt: "Open the preview", engineId: "codex:one", previewContext: preview };
    // All three requests are equal although they come from two submits. The model and the preview
    // tabs are therefore settled once for the run id and reused, so a repeat cannot ask for
    // something else.
    expect(requests).toStrictEqual(Array(3).fill({ threadId, runId, intent }));
    expect(resolveSelection).toHaveBeenCalledOnce();
    expect(promptContext).toHaveBeenCalledExactlyOnceWith(threadId, { allowOpen: true });
  });

  test("waits for a controller that restarts", async () => {
    const status = shallowRef({ state: "connected", generation: 1, attempt: 0, canRetry: false });
    // Looking at the connection after the unknown outcome finds it recovering, which is what holds
    // the retry back.
    const refresh = vi.fn(async () => {
      status.value = { ...status.value, state: "recovering" };
    });
    const outcomes = [unknown, accepted];
    const { client, bridge } = open(
      { "runs.submit": () => outcomes.shift()!() },
      { sleep: createRetrySleep({ status: status as never, refresh }) },
    );
    const outcome = client.runs.submit(request);
    // Five seconds is far beyond the first wait of 200 ms, yet no second request goes out while
    // the controller is recovering.
    await vi.advanceTimersByTimeAsync(5_000);
    expect(bridge.requests("runs.submit")).toHaveLength(1);
    status.value = { ...status.value, state: "connected" };
    await vi.advanceTimersByTimeAsync(200);
    expect(await outcome).toEqual({ runId, status: "queued" });
  });

  test("fails without a model, and holds back the next one while it is under way", async () => {
    const { client, bridge, submit } = open({}, { resolveSelection: async () => null });
    const availability = client.runs.availability.submit({ modelSelection: model });
    const outcome = expect(client.runs.submit(request)).rejects.toThrow("No AI model is ready");
    // Checked without an await in between: the run is marked as under way in the same turn in
    // which submit is called.
    expect(availability.value).toEqual({ state: "loading", message: "Your prompt is still sending." });
    await outcome;
    expect(availability.value).toBe(READY);
    // With nothing under way, the readiness of prompts shows through as it is.
    submit.value = { state: "loading" };
    expect(availability.value).toEqual({ state: "loading" });
    expect(bridge.calls).toEqual([]);
  });
});

test("transcripts are asked for once each, at most 200 at a time", async () => {
  const { client, bridge } = open({
    "conversation.transcripts": ({ runIds }) => Object.fromEntries(runIds.map((id) => [id, { transcript: null }])),
  });
  // 450 entries with 400 distinct ids, because the last 50 repeat the first. Duplicates go before
  // the list is cut, so there are two batches of 200 and no third one of 50.
  const runIds = Array.from({ length: 450 }, (_, index) => idOf(index % 400));
  expect(Object.keys(await client.feed.transcripts(runIds))).toHaveLength(400);
  expect(bridge.requests("conversation.transcripts").map((request) => request.runIds.length)).toEqual([200, 200]);
});

test("a thread that cannot be loaded is an answer", async () => {
  const { client } = open({ "conversation.load": () => fail("failed", "The local controller stopped.") });
  const error = { kind: "network", message: "The local controller stopped." };
  expect(await client.feed.load()).toEqual({ ok: false, error });
});

test("the live stream numbers a run's items by its resets, and ends quietly with the client", async () => {
  const { client, bridge } = open({});
  // Only the cursor at 7 is sent on; null and 0 both mean reading from the beginning and are
  // filtered out.
  const cursors = [null, 0, 7].map((fromSeq, index) => ({ runId: idOf(index), fromSeq }));
  const items: unknown[] = [];
  const reading = (async () => {
    for await (const item of client.feed.stream(cursors, new AbortController().signal)) items.push(item);
  })();
  // Lets the pending promises run, so that the stream is open before it is looked up.
  await vi.advanceTimersByTimeAsync(0);
  const stream = bridge.stream("thread");
  expect(stream.spec).toEqual({ kind: "thread", threadId, cursors: [{ runId: idOf(2), fromSeq: 7 }] });

  stream.item({ type: "done", runId: idOf(1) });
  stream.item({ type: "reset", runId: idOf(1), reason: "resync" });
  stream.item({ type: "done", runId: idOf(1) });
  stream.item({ type: "done", runId: idOf(2) });
  await vi.advanceTimersByTimeAsync(0);
  // The reset itself already carries the new generation, and the second run stays at 0 because
  // each run is counted apart.
  expect(items).toMatchObject([{ generation: 0 }, { generation: 1 }, { generation: 1 }, { generation: 0 }]);

  // The reader's own signal is not aborted here. Disposing aborts the client's signal, and the
  // error that may follow is swallowed, so the loop ends and the await below resolves.
  client.dispose();
  await reading;
  expect(stream.closed).toBe(true);
});

test("a stream's failure reaches its reader", async () => {
  const { client, bridge } = open({});
  // A generator does nothing until next is called, so this call is what opens the stream.
  const first = client.feed.activity(new AbortController().signal).next();
  const failure = expect(first).rejects.toMatchObject({ kind: "transient" });
  await vi.advanceTimersByTimeAsync(0);
  // No signal has been aborted, so the failure is thrown on to the reader.
  bridge.stream("threadActivity").fail("transient");
  await failure;
});
