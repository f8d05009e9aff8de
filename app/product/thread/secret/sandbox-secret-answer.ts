/*
 * Carries a secret from the person to the run that asked for it, by way of the controller's
 * bridge. Both actions first read the pending question and the latest run from the refs they were
 * given, and reject when there is no secret request. A save then goes in a fixed order: the
 * service stores the value and returns an answer text, that answer is applied to the chat, a toast
 * confirms it, and the run is streamed again. The value itself goes to the service alone and
 * enters neither the chat event nor the toast.
 */
import { inject, type Ref } from "vue";
import type { OperationRequest } from "#ipc/operations.ts";
import type { SandboxSecretContext } from "#ipc/sandbox-secrets.ts";
import { toast } from "#kit/toast.ts";
import type { QuestionAsk } from "#shared/events/asks.ts";
import type { ChatStore } from "../../conversation/store/chat.ts";
import { callOperation } from "../../shell/base/call-operation.ts";
import { controllerConnectionKey } from "../../shell/base/connection/controller-connection.ts";

type Place = Pick<OperationRequest<"runs.saveSandboxSecret">, "scope" | "repo">;
type Question = { runId: string; token: string };

export type SandboxSecretService = {
  context(question: Question): Promise<SandboxSecretContext>;
  save(question: Question, value: string, place: Place): Promise<{ answer: string }>;
};

type SandboxSecretOptions = {
  latestPendingQuestion: Readonly<Ref<QuestionAsk | null>>;
  latestRunId: Readonly<Ref<string | null>>;
  chat: Pick<ChatStore, "apply">;
  service: SandboxSecretService;
  restreamRun(runId: string): void;
};

/** Where secrets that a run asks for go: past the run, to the keychain. */
export function useSandboxSecretService(): SandboxSecretService {
  // `inject` needs a component's setup or a similar Vue context, and the connection must have been
  // provided above it, or the destructuring throws.
  const { bridge } = inject(controllerConnectionKey)!;
  return {
    context: (question) => callOperation(bridge, "runs.sandboxSecretContext", question),
    save: (question, value, place) => callOperation(bridge, "runs.saveSandboxSecret", { ...question, ...place, value }),
  };
}

/** Answers a run that asks for a secret; the run is told that it is there, and never what it is. */
export function useSandboxSecretAnswer(options: SandboxSecretOptions) {
  const { latestPendingQuestion, latestRunId, chat, service, restreamRun } = options;

  // Reads the refs at the time of the call, so each action works on the question that is pending
  // just then. A question of another kind counts as none.
  function pending() {
    const question = latestPendingQuestion.value;
    const runId = latestRunId.value;
    if (!question?.sandboxSecret || !runId) throw new Error("No pending secret request");
    return { runId, token: question.token, name: question.sandboxSecret.name };
  }

  return {
    async loadSandboxSecretContext(): Promise<SandboxSecretContext> {
      const { runId, token } = pending();
      return service.context({ runId, token });
    },
    async saveSandboxSecret(value: string, place: Place): Promise<void> {
      // Taken before the await: if another run or question becomes the latest while the save is
      // under way, the answer still goes to the one that asked.
      const { runId, token, name } = pending();
      const { answer } = await service.save({ runId, token }, value, place);
      // Reached only when the save succeeded; if it rejects, the question stays unanswered in the
      // chat and no toast appears.
      chat.apply(runId, { kind: "question.answered", data: { token, answer, answeredAt: Date.now() } });
      const reach = place.scope === "project" ? "for every new thread in this project" : "to this thread's sandbox";
      toast.success(`${name} saved ${reach}`);
      restreamRun(runId);
    },
  };
}
