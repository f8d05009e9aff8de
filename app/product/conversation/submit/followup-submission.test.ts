/*
 * Drives the hook that sends follow-up prompts against a page made of mocks and refs. Each call of
 * open runs the hook in an effect scope of its own and hands back page and hook together, so a
 * test can change the active run, the availability or the scroll state and then read the requests
 * that went out. Timers and frames follow a faked clock, and the scopes are stopped after each
 * test.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { computed, type EffectScope, effectScope, nextTick, ref, shallowReactive, shallowRef } from "vue";
import type { QueueIntent } from "#shared/product/conversation.ts";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import { OperationFailure } from "../../shell/base/call-operation.ts";
import { type Availability, READY } from "../../shell/base/status/availability.ts";
import type { RunRequest } from "../../shell/services/conversation/submission.ts";
import { type SubmitInterceptor, useFollowupSubmission } from "./followup-submission.ts";
import { usualQueueIntent } from "./queue-intent.ts";

const scopes: EffectScope[] = [];
beforeEach(() => {
  vi.useFakeTimers();
  // Frames become timers of 16 ms, so advancing the faked clock also runs what waits for a frame.
  vi.stubGlobal("requestAnimationFrame", (frame: () => void) => setTimeout(frame, 16));
  vi.stubGlobal("cancelAnimationFrame", (frame: number) => clearTimeout(frame));
  return () => {
    // Taking the scopes out of the list keeps a later test from stopping them again. They stop
    // before the real timers return, while their clean-up can still reach the faked ones.
    for (const scope of scopes.splice(0)) scope.stop();
    vi.useRealTimers();
    vi.unstubAllGlobals();
  };
});

type Submit = (request: RunRequest) => Promise<{ runId: string; status: "preparing" | "streaming" | "queued" }>;

function open({ host, follows = false }: { host?: SubmitInterceptor; follows?: boolean } = {}) {
  // By default a submission is accepted as streaming under the run id it came with, no question
  // takes an answer, and looking again changes nothing. Tests override just the part they are
  // about.
  const page = {
    submit: vi.fn<Submit>(async ({ runId }) => ({ runId, status: "streaming" })),
    availability: shallowRef<Availability>(READY),
    lookAgain: vi.fn(async () => {}),
    modelSelection: shallowRef<ModelSelection>({ kind: "auto" }),
    activeRunId: ref<string | null>(null),
    usualIntent: ref<QueueIntent | null>(null),
    latestRunId: ref<string | null>(null),
    runIds: shallowReactive(new Set<string>()),
    cancelledRunIds: new Set<string>(),
    error: shallowRef<Error | null>(null),
    busy: ref(false),
    refreshThread: vi.fn(async () => {}),
    answer: vi.fn((_text: string): Promise<true> | null => null),
    composer: { text: vi.fn(() => ""), submit: vi.fn(async () => {}), clear: vi.fn() },
    scroll: {
      followsOutput: ref(follows),
      moves: ref(0),
      detach: vi.fn(),
      repinToBottom: vi.fn(),
      anchorNewTurnToTop: vi.fn(),
      anchorPendingFollowupToTop: vi.fn(),
      anchorTo: vi.fn(),
      runElement: vi.fn(),
      measureLastTurnReserve: vi.fn(),
      holdTranscriptHeight: vi.fn(),
      releaseTranscriptHeight: vi.fn(),
    },
  };
  // What the hook registers for clean-up belongs to this scope, so stopping it stands for the page
  // going away.
  const scope = effectScope();
  scopes.push(scope);
  const submission = scope.run(() =>
    useFollowupSubmission({
      ...page,
      conversation: {
        threadId: "thread",
        runs: {
          submit: page.submit,
          lookAgain: page.lookAgain,
          availability: { submit: () => computed(() => page.availability.value) },
        } as never,
      },
      scroll: page.scroll as never,
      answerPendingQuestion: page.answer,
      canAddToCurrentWork: computed(() => page.activeRunId.value !== null),
      usualIntent: page.usualIntent,
      seesPictures: ref(true),
      // Read at the time of the call, so a test can start or end the active run after the hook was
      // opened.
      activeRunId: () => page.activeRunId.value,
      // A run in neither set is undefined, as for a thread that knows nothing of the prompt.
      findRun(runId) {
        if (page.cancelledRunIds.has(runId)) return { status: "cancelled" };
        return page.runIds.has(runId) ? { status: "queued" } : undefined;
      },
      ...(host && { host }),
    }),
  )!;
  // Calls that were rejected are listed too, in the order in which they were made.
  const requests = () => page.submit.mock.calls.map(([request]) => request);
  return { ...page, ...submission, requests, leave: () => scope.stop() };
}

test("a prompt goes to the thread, and steers the run that works", async () => {
  const { submitFollowup, pendingFollowup, activeRunId, usualIntent, requests, refreshThread, submit } = open();
  // The pending prompt can be seen only while the request is under way, so the check runs inside
  // the mock, before it answers.
  submit.mockImplementationOnce(async ({ runId }) => {
    await nextTick();
    expect(pendingFollowup.value).toMatchObject({ status: "sending", targetRunId: null, runId });
    return { runId, status: "streaming" };
  });
  expect(await submitFollowup({ text: "Go" }, true)).toBe(true);
  expect([pendingFollowup.value, refreshThread.mock.calls.length]).toEqual([null, 1]);

  activeRunId.value = "working";
  await submitFollowup({ text: "Also the tests" }, true);
  await submitFollowup({ text: "Then this", queueIntent: "next_task" }, true);
  const working = { engineId: "claude-code:opus", mode: "implementing" } as const;
  // The run works with another engine than the one selected, so the usual intent is the next task,
  // and the last prompt follows it although a run is active.
  usualIntent.value = usualQueueIntent(working, { kind: "model", engineId: "ollama:qwen" }, "auto");
  await submitFollowup({ text: "Only for the model here" }, false);
  // In order: no run is active, a run is active, the prompt names its own intent, the usual intent
  // decides.
  expect(requests().map(({ queueIntent }) => queueIntent)).toEqual([
    "next_task",
    "current_work",
    "next_task",
    "next_task",
  ]);
  // Automatic selection fits the run's engine, and so does the same engine with a reasoning level
  // added.
  const same = [{ kind: "auto" }, { kind: "model", engineId: working.engineId, reasoningLevel: "high" }] as const;
  expect(same.map((selection) => usualQueueIntent(working, selection, "implementing"))).toEqual([
    "current_work",
    "current_work",
  ]);
});

// "auto" fits a run that is implementing, and "asking" fits one that is asking. Either mismatch
// makes the words the next task.
test.each([
  ["implementing", "auto", "current_work"],
  ["implementing", "asking", "next_task"],
  ["asking", "asking", "current_work"],
  ["asking", "auto", "next_task"],
] as const)("while a run is %s, words written under %s go to %s", (mode, setting, intent) => {
  expect(usualQueueIntent({ engineId: "ollama:qwen", mode }, { kind: "auto" }, setting)).toBe(intent);
});

// A run is active in each row, yet only the picture joins it: the other file and the command wait
// for a task of their own.
test.each([
  ["a picture", "Like this", "image/png", "current_work"],
  ["another file", "Like this", "application/pdf", "next_task"],
  ["a command", "/goal All tests pass", null, "next_task"],
])("with %s, a prompt written while a run works goes where it can be read", async (_, text, mediaType, intent) => {
  const { submitFollowup, activeRunId, requests } = open();
  activeRunId.value = "working";
  const file = mediaType && { filename: "a", mediaType, byteSize: 1, url: "data:," };
  await submitFollowup({ text, attachments: file ? [file] : [] }, true);
  expect(requests()[0]!.queueIntent).toBe(intent);
});

test("a prompt that waited comes to the top with its turn, unless it was cancelled or the reader has moved on", async () => {
  const { submitFollowup, submit, latestRunId, cancelledRunIds, scroll } = open();
  submit.mockImplementation(async ({ runId }) => ({ runId, status: "queued" }));
  // A queued prompt gets its turn when its run becomes the latest one, so the move or the
  // cancelling has to come before that. The calls add up over all three rounds, so the last check
  // also shows that the first two anchored nothing.
  const turns = async (meanwhile?: "moved" | "cancelled") => {
    await submitFollowup({ text: "Go" }, true);
    if (meanwhile === "moved") scroll.moves.value++;
    if (meanwhile === "cancelled") cancelledRunIds.add(submit.mock.lastCall![0].runId);
    latestRunId.value = submit.mock.lastCall![0].runId;
    // No time passes, so watchers run but no further frame does, and the turn is anchored just
    // once.
    await vi.advanceTimersByTimeAsync(0);
    return scroll.anchorNewTurnToTop.mock.calls.flat();
  };
  expect(await turns("moved")).toEqual([]);
  expect(await turns("cancelled")).toEqual([]);
  expect(await turns()).toEqual([latestRunId.value]);
});

test("the same prompt sent again is the same request; anything else is another", async () => {
  const { submitFollowup, submit, error, modelSelection, activeRunId, pendingFollowup, requests } = open();
  submit.mockRejectedValue(new Error("The local controller stopped."));
  activeRunId.value = "working";
  expect(await submitFollowup({ text: "Go" }, true)).toBe(false);
  expect(error.value?.message).toBe("The local controller stopped.");
  expect(pendingFollowup.value).toMatchObject({ status: "error", error: "The local controller stopped." });

  activeRunId.value = null; // what it was to steer has ended meanwhile
  await submitFollowup({ text: "Go" }, true);
  await submitFollowup({ text: "Go on" }, true);
  modelSelection.value = { kind: "model", engineId: "codex:one" };
  await submitFollowup({ text: "Go on" }, true);
  const [first, again, other, otherModel] = requests();
  const sent = ({ runId, prompt, queueIntent }: RunRequest) => ({ runId, prompt, queueIntent });
  // The first request was meant for the active run. That run has ended by the second try, but the
  // run id and the intent stay as they were, so the retry is not worked out anew.
  expect(sent(again!)).toEqual(sent(first!));
  // Other words or another model give a new run id: three ids for the first, third and fourth
  // request.
  expect(new Set([first, other, otherModel].map((request) => request!.runId)).size).toBe(3);
});

test("an answer that got lost is looked up in the thread", async () => {
  const { submitFollowup, submit, runIds, refreshThread, pendingFollowup, error, composer } = open();
  // The run reaches the thread although the caller gets an error that leaves its acceptance open.
  // Finding the run there turns the failure into a success.
  submit.mockImplementation(async ({ runId }) => {
    runIds.add(runId);
    throw new OperationFailure({ code: "failed", message: "No answer.", acceptance: "unknown" });
  });
  expect(await submitFollowup({ text: "Go" }, true)).toBe(true);
  // The lost answer costs two reads of the thread, where a plain accepted prompt takes one.
  expect([pendingFollowup.value, refreshThread.mock.calls.length]).toEqual([null, 2]);

  // This time the run is not in the thread yet, so the submission fails first and is settled when
  // the run turns up later.
  submit.mockRejectedValue(new OperationFailure({ code: "failed", message: "No answer.", acceptance: "unknown" }));
  for (const [text, times] of [
    ["Go on", 1],
    ["The next prompt, which stays", 1],
  ] as const) {
    expect(await submitFollowup({ text: "Go on" }, true)).toBe(false);
    composer.text.mockReturnValue(text);
    runIds.add(pendingFollowup.value!.runId);
    await vi.advanceTimersByTimeAsync(0);
    expect([pendingFollowup.value, error.value]).toEqual([null, null]);
    // The count runs over the whole test. The first round clears the composer, which still holds
    // the sent words; the second leaves it alone because other words stand there.
    expect(composer.clear).toHaveBeenCalledTimes(times);
  }
});

test("an accepted prompt whose thread could not be read is not sent again", async () => {
  const { submitFollowup, retryPendingFollowup, refreshThread, pendingFollowup, submit, error } = open();
  // Sending succeeds and only the read after it fails. The prompt stays as an error that names its
  // run, and trying again repeats the read without a second submission.
  refreshThread.mockRejectedValueOnce(new Error("Away."));
  expect(await submitFollowup({ text: "Go" }, true)).toBe(true);
  expect(pendingFollowup.value).toMatchObject({ status: "error", queryId: submit.mock.calls[0]![0].runId });
  await retryPendingFollowup();
  expect([pendingFollowup.value, error.value, submit.mock.calls.length]).toEqual([null, null, 1]);
});

test("the same words after an accepted prompt are another one", async () => {
  const { submitFollowup, refreshThread, requests } = open();
  refreshThread.mockRejectedValueOnce(new Error("Away."));
  await submitFollowup({ text: "Continue" }, true);
  await submitFollowup({ text: "Continue" }, true);
  const [first, second] = requests();
  // Acceptance ends the reuse of a run id, even when the read after it failed. Otherwise a second
  // "Continue" would count as the first one.
  expect(second!.runId).not.toBe(first!.runId);
});

test("trying again goes through the composer while the prompt stands there", async () => {
  const { submitFollowup, retryPendingFollowup, submit, composer } = open();
  submit.mockRejectedValueOnce(new Error("Refused."));
  await submitFollowup({ text: "Go" }, true);
  // The composer still holds the failed words, so the retry is handed to it. Its mock sends
  // nothing, which is why the submissions stay at one. With other words there, the failed prompt
  // is sent directly and the draft stays out of it.
  composer.text.mockReturnValue("Go");
  await retryPendingFollowup();
  expect([composer.submit.mock.calls.length, submit.mock.calls.length]).toEqual([1, 1]);
  composer.text.mockReturnValue("Something else");
  await retryPendingFollowup();
  expect(submit).toHaveBeenCalledTimes(2);
});

test("a waiting question takes what is meant for it, with pictures right behind", async () => {
  const { submitFollowup, answer, activeRunId, requests, error } = open();
  activeRunId.value = "run";
  answer.mockResolvedValue(true);
  // Without the answer mark the words become a request, although a question is waiting.
  await submitFollowup({ text: "Rename this key later" }, false);
  expect(answer).not.toHaveBeenCalled();
  expect(await submitFollowup({ text: "This one", isAnswer: true }, true)).toBe(true);
  expect(requests()).toHaveLength(1);
  // A refused answer is reported as an error and does not turn into a prompt.
  answer.mockRejectedValueOnce(new Error("Too long."));
  expect(await submitFollowup({ text: "…", isAnswer: true }, true)).toBe(false);
  expect(error.value?.message).toBe("Too long.");

  const file = { filename: "a.png", mediaType: "image/png", byteSize: 1, url: "data:image/png;base64,AA==" };
  const prompt = { text: "See [Image 1: a.png]", attachments: [file], isAnswer: true };
  expect(await submitFollowup(prompt, true)).toBe(true);
  expect(answer).toHaveBeenLastCalledWith("See [Image 1: a.png]");
  // The question takes the whole text. The picture follows in a request of its own, with just its
  // reference as text, for the run that asked. The slice skips the earlier prompt that was no
  // answer.
  expect(requests().slice(1)).toMatchObject([
    { prompt: { text: "[Image 1: a.png]", attachments: [file] }, queueIntent: "current_work" },
  ]);
});

test("a prompt that failed is not the answer to what is asked meanwhile, unless the person sends it as one", async () => {
  const { submitFollowup, retryPendingFollowup, answer, submit, composer, pendingFollowup } = open();
  // This composer marks all it sends as an answer, so a retry that passes through it could end up
  // at the question.
  composer.submit.mockImplementation(
    async () => void (await submitFollowup({ text: composer.text(), isAnswer: true }, true)),
  );
  submit.mockRejectedValue(new Error("Refused."));
  await submitFollowup({ text: "Go" }, true);
  answer.mockResolvedValue(true);
  for (const text of ["Go", "Something else"]) {
    composer.text.mockReturnValue(text);
    await retryPendingFollowup();
  }
  await submitFollowup({ text: "Go", isAnswer: true }, true, true);
  // Four submissions: the first try, the retry through the composer, the direct retry, and the
  // call whose third argument is true. None of them reached the question.
  expect([submit.mock.calls.length, answer.mock.calls.length]).toEqual([4, 0]);

  // Other words answer the question and leave the failed prompt pending. The failed words
  // themselves, sent as an answer without that third argument, also settle it, with no fifth
  // submission.
  await submitFollowup({ text: "Yes", isAnswer: true }, true);
  expect(pendingFollowup.value?.status).toBe("error");
  await submitFollowup({ text: "Go", isAnswer: true }, true);
  expect([pendingFollowup.value, submit.mock.calls.length]).toEqual([null, 4]);
});

test("what hinders prompts is looked at anew before one is refused; whoever takes the submission over decides", async () => {
  const { availability, lookAgain, submitFollowup, submit, error } = open();
  const signedOut = { state: "unavailable", reason: "setup-required", message: "Sign in first." } as const;
  availability.value = signedOut;
  // Looking again changes nothing here, so the prompt is refused. The error goes by itself once
  // the thread is available.
  expect(await submitFollowup({ text: "Go" }, true)).toBe(false);
  expect(error.value).not.toBeNull();
  availability.value = READY;
  await nextTick();
  expect(error.value).toBeNull();

  availability.value = signedOut;
  // The state turns ready during the look, so the prompt that would have been refused goes out.
  lookAgain.mockImplementationOnce(async () => {
    availability.value = READY;
  });
  expect(await submitFollowup({ text: "Go" }, true)).toBe(true);
  expect(submit).toHaveBeenCalledOnce();

  // The host handles the prompt, so its result is returned and nothing is submitted.
  const taken = open({ host: async () => ({ handled: true, result: true }) });
  expect(await taken.submitFollowup({ text: "Go" }, true)).toBe(true);
  expect(taken.submit).not.toHaveBeenCalled();
});

test("a new turn is held at the top for a while, unless the reader follows the end or moves", async () => {
  const reading = open();
  await reading.submitFollowup({ text: "Go" }, true);
  await vi.advanceTimersByTimeAsync(500);
  const held = reading.scroll.anchorNewTurnToTop.mock.calls.length;
  // 500 ms hold about 31 frames of 16 ms, and the turn is anchored again in most of them. The
  // margin leaves room for the frames before the hold begins.
  expect(held).toBeGreaterThan(20);
  reading.cancelSettlingFollowupScroll();
  await vi.advanceTimersByTimeAsync(5_000);
  expect(reading.scroll.anchorNewTurnToTop).toHaveBeenCalledTimes(held);

  const following = open({ follows: true });
  // A reader who follows the output is kept at the bottom, and the new turn is never pulled to the
  // top.
  await following.submitFollowup({ text: "Go" }, true);
  await vi.advanceTimersByTimeAsync(500);
  expect(following.scroll.repinToBottom).toHaveBeenCalled();
  expect(following.scroll.anchorNewTurnToTop).not.toHaveBeenCalled();
});

test("a page that goes while its prompt is sent leaves nothing behind", async () => {
  const { submitFollowup, submit, error, refreshThread, leave } = open();
  const answer = Promise.withResolvers<Awaited<ReturnType<Submit>>>();
  submit.mockReturnValueOnce(answer.promise);
  const sent = submitFollowup({ text: "Go" }, true);
  // Lets the hook reach the request before the page goes, so the failure arrives at a scope that
  // has already stopped. The submission must still settle, or the wait below would not end.
  await vi.advanceTimersByTimeAsync(0);
  leave();
  answer.reject(new Error("Aborted."));
  await sent;
  expect([error.value, refreshThread.mock.calls.length]).toEqual([null, 0]);
});
