import { createPinia } from "pinia";
import { beforeEach, expect, test, vi } from "vitest";
import { computed, ref } from "vue";
import type { QuestionAsk } from "#shared/events/asks.ts";
import { READY } from "../../shell/base/status/availability.ts";
import { type ChatStore, useChatStore } from "../store/chat.ts";
import { useRunAnswers } from "./run-answers.ts";

let chat: ChatStore;
const send = vi.fn(async (_runId: string, _answer: object) => null);
const restreamRun = vi.fn();
const latestRunId = ref<string | null>("run");
let answers: ReturnType<typeof useRunAnswers>;

beforeEach(() => {
  vi.useFakeTimers();
  chat = useChatStore(createPinia());
  latestRunId.value = "run";
  const availability = { answer: () => computed(() => READY) };
  answers = useRunAnswers({
    conversation: { runs: { answer: send, availability } as never },
    chat,
    latestRunId,
    restreamRun,
  });
  return () => {
    vi.useRealTimers();
    vi.clearAllMocks();
  };
});

const ask = (question: Partial<QuestionAsk> = {}) => {
  chat.apply("run", { kind: "question.ask", data: { token: "q", prompt: "Which?", ...question } }, 1);
  vi.runAllTimers();
};

test("a decision shows at once, and is taken back when it did not arrive", async () => {
  chat.apply("run", { kind: "permission.ask", data: { token: "p", toolName: "Bash", reason: "It deletes files" } }, 1);
  vi.runAllTimers();
  const sent = Promise.withResolvers<null>();
  send.mockReturnValueOnce(sent.promise);
  const answered = expect(answers.answerPermission("approve")).rejects.toThrow("Away.");
  vi.runAllTimers();
  expect(chat.runs.get("run")).toMatchObject({ statusLabel: "permission approved", pendingPermission: null });
  expect(restreamRun).not.toHaveBeenCalled();
  sent.reject(new Error("Away."));
  await answered;
  expect(restreamRun).toHaveBeenCalledWith("run");
});

test("the composer's text answers the question that waits", async () => {
  expect(await answers.answerQuestionWithMessage("This one")).toBeNull();
  ask();
  expect(await answers.answerQuestionWithMessage("This one")).toBe(true);
  expect(send).toHaveBeenCalledExactlyOnceWith("run", { token: "q", decision: "answer", text: "This one" });
  vi.runAllTimers();
  expect(chat.runs.get("run")?.pendingQuestion).toBeNull();
  expect(restreamRun).toHaveBeenCalledWith("run");
});

test("an answer has a length, and no images", async () => {
  ask();
  await expect(answers.answerQuestionWithMessage("a".repeat(32_001))).rejects.toThrow("This message is too long");
  const image = { filename: "a.png", mediaType: "image/png", byteSize: 1, url: "data:image/png;base64,AA==" };
  await expect(answers.answerQuestion("See", "q", [image])).rejects.toThrow("Images cannot be sent");
  await answers.answerQuestion("Late", "another token");
  expect(send).not.toHaveBeenCalled();
});

test.each<Partial<QuestionAsk>>([{ sandboxSecret: { app: "shop", name: "API_KEY" } }, { goalCriteria: ["It works"] }])(
  "a question with a form of its own is never answered in plain words: %o",
  async (question) => {
    ask(question);
    expect(await answers.answerQuestionWithMessage("sk-123")).toBeNull();
    await expect(answers.answerQuestion("sk-123", "q")).rejects.toThrow("its own form");
    await expect(answers.answerRunQuestion("run", "sk-123", "q")).rejects.toThrow("its own form");
    expect(send).not.toHaveBeenCalled();
  },
);
