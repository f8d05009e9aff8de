import { onScopeDispose, type Ref, watch } from "vue";
import { useRouter } from "vue-router";
import type { TranscriptScroll } from "../conversation/scroll/transcript-scroll.ts";
import { useProductServices } from "../shell/services/host/product-services.ts";
import type { ThreadCollaboration } from "../transcript/collaboration/thread-collaboration.ts";
import { turnOfRun } from "../transcript/run-row-context.ts";
import type { OpenThread } from "./open-thread.ts";

type LinkedPlaceOptions = {
  open: OpenThread;
  scroll: TranscriptScroll;
  content: Readonly<Ref<HTMLElement | null>>;
  comments: ThreadCollaboration;
  /** The thread is on screen. */
  ready: Readonly<Ref<boolean>>;
  /** Finds words that the link names, from this run on. */
  find(words: string, runId: string): void;
};

const ANCHOR = /^(prompt|response|comment)-([\da-f-]{36})$/;
/** An answer may have to be loaded before it is there. */
const APPEARS_MS = 10_000;

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** Leads to what a link names: a prompt, its answer or a comment, also where it is not drawn yet. */
export function useLinkedPlace({ open, scroll, content, comments, ready, find }: LinkedPlaceOptions): void {
  const { location } = useProductServices().navigation;
  let newest = 0;

  async function goTo(anchor: string): Promise<void> {
    const mine = ++newest;
    const [, kind, id] = ANCHOR.exec(anchor) ?? [];
    if (!id) return;
    const moves = scroll.moves.value;
    const giveUpAt = performance.now() + APPEARS_MS;
    let isAtComment = false;
    while (mine === newest && scroll.moves.value === moves && performance.now() < giveUpAt) {
      const turn = kind === "comment" ? turnOfComment(id) : turnOfRun(open.runs.value, id);
      if (turn) open.draw(turn);
      await nextFrame();
      const quoted = quotedBy(id);
      const element = quoted ?? content.value?.querySelector(`#${CSS.escape(anchor)}`);
      // From the comment, where the reader may be already, it goes on to the words once they are there.
      const goesOn = !quoted && location.value.focus.messageCommentId === id;
      if (!element || (goesOn && (isAtComment || isInView(element)))) continue;
      scroll.detach();
      scroll.anchorTo(element, { hold: true });
      const words = location.value.focus.find;
      if (words) find(words, id);
      if (!goesOn) return;
      isAtComment = true;
    }
  }

  function isInView(element: Element): boolean {
    const { top, bottom } = element.getBoundingClientRect();
    return bottom > scroll.topLine() && top < window.innerHeight;
  }

  function turnOfComment(commentId: string): string | undefined {
    const shown = comments.entryForHash(commentId);
    const entry = comments.entries.value.find(({ id }) => id === shown);
    return entry && (entry.runId ?? open.runsAsc.value.findLast(({ startedAt }) => startedAt <= entry.at)?.id);
  }
  /** The words that a comment is about, while the link points them out. */
  const quotedBy = (commentId: string) => content.value?.querySelector(`[data-message-annotation-id="${commentId}"]`);

  const named = () => {
    const { anchor, focus } = location.value;
    return focus.messageCommentId ? `comment-${focus.messageCommentId}` : anchor;
  };
  watch(
    [ready, named],
    ([isReady, anchor]) => {
      if (isReady && anchor) void goTo(anchor);
    },
    { immediate: true },
  );
  // The same link once more changes no location, but the reader may have gone on from there.
  onScopeDispose(
    useRouter().afterEach((to, from) => {
      const anchor = to.params["threadId"] === open.client.threadId && to.fullPath === from.fullPath && named();
      if (ready.value && anchor) void goTo(anchor);
    }),
  );
}
