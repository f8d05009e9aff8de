import { nextTick, type Ref } from "vue";
import { toast } from "#kit/toast.ts";
import type { SubmittedPrompt } from "../../conversation/composer/submit-path.ts";
import type { CommentsService } from "../../shell/services/comments/comment-service.ts";
import type { ThreadMessage } from "../../shell/services/comments/thread-message.ts";

type MentionCommentOptions = {
  threadId: string;
  create: CommentsService["comment"];
  /** Puts a comment into the thread's list. */
  reconcile(comment: ThreadMessage): void;
  /** Reads the list again; false when it could not be read. */
  reload(): Promise<boolean>;
  /** Whether the thread is still the one on screen. */
  isCurrent(threadId: string): boolean;
  findElement(commentId: string): HTMLElement | null;
  busy: Ref<boolean>;
  error: Ref<Error | null>;
  reveal(element: HTMLElement): void;
};

/** Posts a prompt that asks a model or a specialist as a comment, and shows it. False for a prompt that asks nobody. */
export async function submitMentionComment(
  { text, attachments = [], commentModelMention, commentBotMention }: SubmittedPrompt,
  options: MentionCommentOptions,
): Promise<boolean> {
  const { threadId, create, reconcile, reload, findElement, busy, error, reveal } = options;
  const mention = commentModelMention ?? commentBotMention;
  if (!mention) return false;
  const isShown = () => options.isCurrent(threadId);
  async function show(commentId: string): Promise<boolean> {
    await nextTick();
    const element = isShown() && findElement(commentId);
    if (element) reveal(element);
    return Boolean(element) || !isShown();
  }
  async function readAgain(commentId: string): Promise<void> {
    if (await reload()) await show(commentId);
    else toast.info("Comment saved. Refresh the thread to see it.");
  }

  error.value = null;
  busy.value = true;
  try {
    const { comment, consultation } = await create({
      threadId,
      body: text,
      submissionId: mention.submissionId,
      attachments,
      ...(commentModelMention && { mentionedModel: commentModelMention }),
      ...(commentBotMention && { mentionedBot: commentBotMention }),
    });
    if (!isShown()) return true;
    reconcile(comment);
    if (consultation) reconcile(consultation);
    if (!(await show(comment.id))) void readAgain(comment.id);
    return true;
  } catch (reason) {
    error.value = reason instanceof Error ? reason : new Error(String(reason));
    throw error.value;
  } finally {
    busy.value = false;
  }
}
