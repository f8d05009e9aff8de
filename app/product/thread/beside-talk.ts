import type { Ref } from "vue";
import type { ThreadChoices } from "../conversation/composer/choices/thread-choices.ts";
import type { TranscriptScroll } from "../conversation/scroll/transcript-scroll.ts";
import { useAppService } from "../shell/services/host/app-service.ts";
import type { ThreadCollaboration } from "../transcript/collaboration/thread-collaboration.ts";
import { useSideConversations } from "../transcript/side-conversation/side-conversations.ts";
import type { OpenThread } from "./open-thread.ts";
import type { ThreadWork } from "./thread-work.ts";

type BesideTalkOptions = {
  threadId: string;
  open: OpenThread;
  choices: ThreadChoices;
  work: ThreadWork;
  scroll: TranscriptScroll;
  comments: ThreadCollaboration;
  paneActive: Readonly<Ref<boolean>>;
};

/** What is written to a thread without a turn of its own there: questions by the way, and those to a model or specialist. */
export function useBesideTalk({ threadId, open, choices, work, scroll, comments, paneActive }: BesideTalkOptions) {
  const asides = useSideConversations({
    threadId,
    service: useAppService("thread.contextual"),
    runs: open.runs,
    stateFor: open.stateFor,
    loadTranscripts: (runIds) => open.finished.load([...runIds]),
    modelSelection: () => choices.selection.value,
    submitFollowup: (prompt) => work.submitFollowup(prompt, false),
    refreshThread: work.refreshThread,
    paneActive,
    commentSaved: comments.posted,
  });
  const { busy, error } = work;
  function reveal(element: HTMLElement): void {
    scroll.detach();
    scroll.anchorTo(element, { hold: true });
  }
  return { asides, take: comments.followupHost({ busy, error, reveal }, asides.followupHost()) };
}
