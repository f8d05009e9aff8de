import type { OperationReply, OperationRequest } from "#ipc/operations.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import type { PreviewPromptContext } from "#shared/preview-browser.ts";
import type { QueueIntent } from "#shared/product/conversation.ts";
import type { ModelSelection } from "#shared/product/model-selection.ts";
import { callOperation, OperationFailure } from "../../base/call-operation.ts";
import { HeldSelections, NO_MODEL, type ResolveSelection } from "../providers/model-resolution.ts";
import { promptWantsPreviewBrowser } from "./prompt-wants-preview.ts";
import { buildRunIntent, type ComposerPrompt, promptAttachmentFields, promptSettingsFields } from "./run-intent.ts";

export type RunRequest = {
  /** Made by the window. The same id again repeats the request and never queues the prompt twice. */
  runId: string;
  prompt: ComposerPrompt;
  modelSelection: ModelSelection;
  queueIntent?: QueueIntent | undefined;
};

export type PreviewTabs = {
  /** What the thread's live preview shows, or nothing; `allowOpen` lets the agent open a closed one. */
  promptContext(threadId: string, options: { allowOpen: boolean }): PreviewPromptContext | null | undefined;
};

export type SubmissionOptions = {
  bridge: WindowBridge;
  resolveSelection: ResolveSelection;
  previewTabs?: PreviewTabs | undefined;
  /** Waits before a retry. */
  sleep(ms: number, signal: AbortSignal): Promise<void>;
};

const MAX_ATTEMPTS = 5;
const retryDelay = (attempt: number) => 200 * 2 ** attempt;

/** Submits the prompts of one thread, each until it is known whether the controller has it. */
export class Submissions {
  readonly #options: SubmissionOptions;
  readonly #threadId: string;
  readonly #selections: HeldSelections;
  /** What each prompt was first submitted with: a repeated request has to equal the first. */
  readonly #previews = new Map<string, PreviewPromptContext | null>();

  constructor(options: SubmissionOptions, threadId: string) {
    this.#options = options;
    this.#threadId = threadId;
    this.#selections = new HeldSelections(options.resolveSelection);
  }

  async submit(request: RunRequest, signal: AbortSignal): Promise<OperationReply<"runs.submit">> {
    const { runId, prompt, modelSelection, queueIntent } = request;
    const selection = await this.#selections.take(runId, modelSelection);
    if (!selection) throw new Error(NO_MODEL);
    const previewContext = this.#previewOf(runId, prompt);
    try {
      const reply = await this.#send(
        {
          threadId: this.#threadId,
          runId,
          intent: {
            ...buildRunIntent(prompt, { selection, mode: null, queueIntent }),
            ...(previewContext && { previewContext }),
          },
          ...promptAttachmentFields(prompt),
          ...promptSettingsFields(prompt),
        },
        signal,
      );
      this.#forget(runId);
      return reply;
    } catch (error) {
      if (isRefusal(error)) this.#forget(runId);
      throw error;
    }
  }

  async #send(request: OperationRequest<"runs.submit">, signal: AbortSignal) {
    const { bridge, sleep } = this.#options;
    let unknown: OperationFailure | undefined;
    for (let attempt = 0; ; attempt++) {
      try {
        return await callOperation(bridge, "runs.submit", request, { signal });
      } catch (error) {
        // A refusal after an unknown outcome says nothing of the first attempt, which may have been accepted.
        if (!isUnknown(error)) throw unknown ?? error;
        unknown = error;
        if (attempt + 1 === MAX_ATTEMPTS || signal.aborted) throw error;
      }
      await sleep(retryDelay(attempt), signal);
      signal.throwIfAborted();
    }
  }

  #previewOf(runId: string, { text, promptOrigin }: ComposerPrompt): PreviewPromptContext | null {
    const known = this.#previews.get(runId);
    if (known !== undefined) return known;
    const allowOpen = promptWantsPreviewBrowser(text);
    const context = promptOrigin
      ? null
      : (this.#options.previewTabs?.promptContext(this.#threadId, { allowOpen }) ?? null);
    this.#previews.set(runId, context);
    return context;
  }

  #forget(runId: string): void {
    this.#selections.forget(runId);
    this.#previews.delete(runId);
  }
}

function isUnknown(error: unknown): error is OperationFailure {
  return error instanceof OperationFailure && error.code === "failed" && error.acceptance === "unknown";
}

/** The prompt surely was not accepted. An aborted call may have been. */
function isRefusal(error: unknown): boolean {
  return error instanceof OperationFailure && !isUnknown(error);
}
