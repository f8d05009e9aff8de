import { computed, onScopeDispose, type Ref } from "vue";
import type { QuestionAsk } from "#shared/events/asks.ts";
import type { PromptAttachment } from "#shared/product/prompt-attachments.ts";
import { type Availability, READY } from "../../shell/base/status/availability.ts";
import type { ConversationClient } from "../../shell/services/conversation/conversation-client.ts";
import type { ChatStore } from "../store/chat.ts";

/** Whether the person can answer now. While an answer is sent, no other can follow. */
export type AnswerAvailability = Availability | { state: "unavailable"; reason: "busy"; message: string };

type RunAnswersOptions = {
  conversation: { runs: Pick<ConversationClient["runs"], "answer" | "availability"> };
  chat: ChatStore;
  latestRunId: Readonly<Ref<string | null>>;
  /** What the person has chosen and noted in the question's own form. */
  repliesTo(runId: string, question: QuestionAsk): string;
  /** Reads the run's events again from their beginning. */
  restreamRun(runId: string): void;
};

const MAX_ANSWER = 32_000;

/** A secret must never stand in the composer. */
const takesWords = ({ sandboxSecret }: QuestionAsk) => !sandboxSecret;

/** Answers what the thread's latest run asks of the person. Failures are for the caller to tell. */
export function useRunAnswers({ conversation, chat, latestRunId, repliesTo, restreamRun }: RunAnswersOptions) {
  const latest = computed(() => (latestRunId.value === null ? null : (chat.runs.get(latestRunId.value) ?? null)));
  const pendingQuestion = computed(() => latest.value?.pendingQuestion ?? null);
  const pendingPermission = computed(() => latest.value?.pendingPermission ?? null);
  let gone = false;
  onScopeDispose(() => {
    gone = true;
  });

  async function answerPermission(decision: "approve" | "deny"): Promise<void> {
    const runId = latestRunId.value;
    const ask = pendingPermission.value;
    if (!runId || !ask) return;
    const label = decision === "approve" ? "permission approved" : "permission denied";
    chat.apply(runId, { kind: "status", data: { label } });
    chat.setAhead(runId, true);
    try {
      await conversation.runs.answer(runId, { token: ask.token, decision });
      chat.setAhead(runId, false);
    } catch (error) {
      // Its reply finds no page any more. The next one learns from the run whether it still waits.
      if (gone) return;
      // The run still waits, and has to say so.
      restreamRun(runId);
      throw error;
    }
  }

  async function sendAnswer(runId: string, text: string, token: string): Promise<void> {
    const question = chat.runs.get(runId)?.pendingQuestion;
    // It must reach neither the model nor the transcript.
    if (question?.token === token && question.sandboxSecret)
      throw new Error("This question is answered in its own form.");
    await conversation.runs.answer(runId, { token, decision: "answer", text });
  }

  async function answerRunQuestion(runId: string, text: string, token: string): Promise<void> {
    await sendAnswer(runId, text, token);
    showAnswer(runId, text, token);
  }

  function showAnswer(runId: string, answer: string, token: string): void {
    chat.apply(runId, { kind: "question.answered", data: { token, answer, answeredAt: Date.now() } });
    restreamRun(runId);
  }

  async function answerQuestion(text: string, token: string, images: readonly PromptAttachment[] = []): Promise<void> {
    const runId = latestRunId.value;
    if (!runId || pendingQuestion.value?.token !== token) return;
    if (images.length > 0) throw new Error("Images cannot be sent with an answer here.");
    await sendAnswer(runId, text, token);
    if (latestRunId.value === runId && pendingQuestion.value?.token === token) showAnswer(runId, text, token);
  }

  /** Gives the composer's text as the answer, behind what was chosen; null when no question waits for one. */
  function answerQuestionWithMessage(text: string): Promise<true> | null {
    const question = pendingQuestion.value;
    if (!question || !takesWords(question)) return null;
    const answer = [repliesTo(latestRunId.value!, question), text].filter(Boolean).join("\n\n");
    return answerWithMessage(answer, question.token);
  }

  async function answerWithMessage(text: string, token: string): Promise<true> {
    if (text.length > MAX_ANSWER) {
      throw new Error(
        "This message is too long to send while the agent waits for your answer. Shorten it, or answer the question first.",
      );
    }
    await answerQuestion(text, token);
    return true;
  }

  const availabilityOf = (ask: Readonly<Ref<{ token: string } | null>>) =>
    computed((): AnswerAvailability => {
      if (!latestRunId.value || !ask.value) return READY;
      const availability = conversation.runs.availability.answer(latestRunId.value, ask.value.token).value;
      if (availability.state !== "loading") return availability;
      return { state: "unavailable", reason: "busy", message: availability.message ?? "" };
    });

  return {
    latestPendingQuestion: pendingQuestion,
    latestPendingPermission: pendingPermission,
    /** What the person writes in the composer is the answer. */
    takesMessage: computed(() => pendingQuestion.value !== null && takesWords(pendingQuestion.value)),
    questionAnswerAvailability: availabilityOf(pendingQuestion),
    permissionAnswerAvailability: availabilityOf(pendingPermission),
    answerPermission,
    answerQuestion,
    answerRunQuestion,
    answerQuestionWithMessage,
  };
}
