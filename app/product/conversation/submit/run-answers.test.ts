/*
 * These tests drive `useRunAnswers` with a real chat store and a stubbed client, inside an effect
 * scope that plays the page. Events enter through `chat.apply`, and the timers are run before the
 * store is read. Store and scope are new for each test, while the mocks are shared and have their
 * calls cleared afterwards.
 */
import { createPinia } from "pinia";
import { beforeEach, expect, test, vi } from "vitest";
import { computed, type EffectScope, effectScope, ref } from "vue";
import type { QuestionAsk } from "#shared/events/asks.ts";
import { READY } from "../../shell/base/status/availability.ts";
import { type ChatStore, useChatStore } from "../store/chat.ts";
import { useRunAnswers } from "./run-answers.ts";

let chat: ChatStore;
const send = vi.fn(async (_runId: string, _answer: object) => null);
const restreamRun = vi.fn();
const repliesTo = vi.fn(() => "");
const latestRunId = ref<string | null>("run");
let answers: ReturnType<typeof useRunAnswers>;
let page: EffectScope;

beforeEach(() => {
  vi.useFakeTimers();
  chat = useChatStore(createPinia());
  latestRunId.value = "run";
  const availability = { answer: () => computed(() => READY) };
  const conversation = { runs: { answer: send, availability } as never };
  page = effectScope();
  answers = page.run(() => useRunAnswers({ conversation, chat, latestRunId, repliesTo, restreamRun }))!;
  // Vitest runs a function returned from `beforeEach` as the teardown of that test.
  return () => {
    vi.useRealTimers();
    vi.clearAllMocks();
  };
});

/**
 * The token is "q" unless overridden, and the tests below answer with that same token.
 */
const ask = (question: Partial<QuestionAsk> = {}) => {
  chat.apply("run", { kind: "question.ask", data: { token: "q", prompt: "Which?", ...question } });
  vi.runAllTimers();
};

test("a decision shows at once, and is taken back when it did not arrive", async () => {
  chat.apply("run", { kind: "permission.ask", data: { token: "p", toolName: "Bash", reason: "It deletes files" } }, 1);
  vi.runAllTimers();
  // Held open by hand, so that the store can be read while the answer is still on its way.
  const sent = Promise.withResolvers<null>();
  send.mockReturnValueOnce(sent.promise);
  // The expectation is attached before the promise is rejected, so the rejection never counts as
  // unhandled; it is awaited further down.
  const answered = expect(answers.answerPermission("approve")).rejects.toThrow("Away.");
  vi.runAllTimers();
  expect(chat.runs.get("run")).toMatchObject({ statusLabel: "permission approved", pendingPermission: null });
  expect(restreamRun).not.toHaveBeenCalled();
  sent.reject(new Error("Away."));
  await answered;
  expect(restreamRun).toHaveBeenCalledExactlyOnceWith("run");

  chat.apply("run", { kind: "permission.ask", data: { token: "p", toolName: "Bash", reason: "It deletes files" } }, 2);
  vi.runAllTimers();
  // The page goes away while the answer is being sent. The call then resolves instead of
  // rejecting, the count of `restreamRun` stays at the one from the first half, and the run stays
  // ahead.
  send.mockImplementationOnce(async () => {
    page.stop();
    throw new DOMException("The page was closed.", "AbortError");
  });
  await answers.answerPermission("approve");
  expect(restreamRun).toHaveBeenCalledOnce();
  expect(chat.isAhead("run")).toBe(true);
});

test("the composer's text answers the question that waits, with what was chosen in its form", async () => {
  expect(await answers.answerQuestionWithMessage("And size L")).toBeNull();
  ask();
  // The form's replies come first, then a blank line, then the typed message.
  repliesTo.mockReturnValueOnce("1. Colour?\nBlue");
  expect(await answers.answerQuestionWithMessage("And size L")).toBe(true);
  const text = "1. Colour?\nBlue\n\nAnd size L";
  expect(send).toHaveBeenCalledExactlyOnceWith("run", { token: "q", decision: "answer", text });
  vi.runAllTimers();
  expect(chat.runs.get("run")?.pendingQuestion).toBeNull();
  expect(restreamRun).toHaveBeenCalledWith("run");
});

test("an answer has a length, and no images", async () => {
  ask();
  await expect(answers.answerQuestionWithMessage("a".repeat(32_001))).rejects.toThrow("This message is too long");
  const image = { filename: "a.png", mediaType: "image/png", byteSize: 1, url: "data:image/png;base64,AA==" };
  await expect(answers.answerQuestion("See", "q", [image])).rejects.toThrow("Images cannot be sent");
  // The token differs from the "q" that waits, so the call resolves without sending.
  await answers.answerQuestion("Late", "another token");
  expect(send).not.toHaveBeenCalled();
});

test("a secret is never given in plain words", async () => {
  ask({ sandboxSecret: { app: "shop", name: "API_KEY" } });
  // Null is also what comes back when no question waits; the two direct calls reject instead.
  expect(await answers.answerQuestionWithMessage("sk-123")).toBeNull();
  await expect(answers.answerQuestion("sk-123", "q")).rejects.toThrow("its own form");
  await expect(answers.answerRunQuestion("run", "sk-123", "q")).rejects.toThrow("its own form");
  expect(send).not.toHaveBeenCalled();
});
