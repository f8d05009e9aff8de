import { useEventListener, useIntervalFn } from "@vueuse/core";
import { computed, onScopeDispose, type Ref, shallowRef, watch } from "vue";
import { modelConsultationSchema } from "#shared/comments/model-consultation.ts";
import type { SubmittedPrompt } from "../../conversation/composer/submit-path.ts";
import type { SubmitInterceptor } from "../../conversation/submit/followup-submission.ts";
import type { CommentsService, PostedComment } from "../../shell/services/comments/comment-service.ts";
import type { ThreadMessage } from "../../shell/services/comments/thread-message.ts";
import { submitMentionComment } from "../comments/submit-mention-comment.ts";
import { placeOf, replyParentId, threadMessageEntries } from "./thread-messages.ts";

const CONSULTATION_MS = 2_000;

type CollaborationOptions = {
  threadId: () => string;
  /** Absent where the host keeps no comments. */
  service: CommentsService | undefined;
  /** The turn that shows a run. */
  turnOf(runId: string): string | undefined;
  /** Changes whenever the thread was loaded anew. */
  version?: () => unknown;
  /** Somebody sees the thread. */
  active?: () => boolean;
};

export type ThreadCollaboration = ReturnType<typeof useThreadCollaboration>;

const isThinking = ({ metadata }: ThreadMessage) =>
  modelConsultationSchema.safeParse(metadata["modelConsultation"]).data?.status === "thinking";

/** The comments on a thread, as its page shows them between the turns. */
export function useThreadCollaboration(options: CollaborationOptions) {
  const { threadId, service, turnOf, version, active = () => true } = options;
  const messages = shallowRef<readonly ThreadMessage[]>([]);
  let loading = new AbortController();
  onScopeDispose(() => loading.abort());

  /** False when the list could not be read: it stays as it was. */
  async function reload(): Promise<boolean> {
    loading.abort();
    loading = new AbortController();
    const { signal } = loading;
    const asked = threadId();
    try {
      const loaded = (await service?.list(asked, { signal })) ?? [];
      if (signal.aborted || asked !== threadId()) return true;
      // What was posted after the list had been read is not in it.
      const known = new Set(loaded.map(({ id }) => id));
      messages.value = [...loaded, ...messages.value.filter(({ id }) => !known.has(id))];
      return true;
    } catch {
      return signal.aborted;
    }
  }
  watch(
    threadId,
    () => {
      messages.value = [];
      void reload();
    },
    { immediate: true },
  );
  if (version) watch(version, () => void reload());
  useIntervalFn(() => {
    if (active() && messages.value.some(isThinking)) void reload();
  }, CONSULTATION_MS);

  function reconcile(comment: ThreadMessage): void {
    if (comment.threadId !== threadId()) return;
    messages.value = [...messages.value.filter(({ id }) => id !== comment.id), comment];
  }

  // A drawing has comments of its own, which are the thread's as well; a model may be answering.
  useEventListener(window as EventTarget, "tarn:thread-comment-created", ({ detail }: CustomEvent<ThreadMessage>) => {
    reconcile(detail);
    if (detail.threadId === threadId()) void reload();
  });

  const placed = computed(() => threadMessageEntries(messages.value, turnOf));
  const repliesOf = (commentId: string) => placed.value.repliesOf(commentId);

  return {
    /** Those that are not replies, each in its place in time. */
    entries: computed(() => placed.value.entries),
    entryForHash: (messageId: string) => placed.value.entryForHash(messageId),
    repliesOf,
    byId: (messageId: string): ThreadMessage | null => messages.value.find(({ id }) => id === messageId) ?? null,
    /** What was noted in a side conversation, with the replies. */
    inChat: (rootRunId: string) =>
      messages.value
        .filter((message) => {
          const { kind, runId } = placeOf(message);
          return replyParentId(message) === null && kind === "contextual" && runId === rootRunId;
        })
        .map((comment) => ({ comment, replies: repliesOf(comment.id) })),
    reconcile,
    /** Shows what was just posted, with the reply that will answer it. */
    posted({ comment, consultation }: PostedComment): void {
      reconcile(comment);
      if (consultation) reconcile(consultation);
    },
    reload,

    /** Posts a prompt that asks a model or a specialist as a comment; any other goes on to `next`. */
    followupHost:
      (
        followup: { busy: Ref<boolean>; error: Ref<Error | null>; reveal(element: HTMLElement): void },
        next?: SubmitInterceptor,
      ): SubmitInterceptor =>
      async (prompt) => {
        const posted =
          service &&
          (await submitMentionComment(prompt as SubmittedPrompt, {
            ...followup,
            threadId: threadId(),
            create: service.comment,
            reconcile,
            reload,
            isCurrent: (asked) => asked === threadId(),
            findElement: (commentId) => document.getElementById(`comment-${commentId}`),
          }));
        if (posted) return { handled: true, result: true };
        return (await next?.(prompt)) ?? { handled: false };
      },
  };
}
