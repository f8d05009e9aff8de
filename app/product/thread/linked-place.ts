import { onScopeDispose, type Ref, watch } from "vue";
import { useRouter } from "vue-router";
import type { TranscriptScroll } from "../conversation/scroll/transcript-scroll.ts";
import { useProductServices } from "../shell/services/host/product-services.ts";
import type { ThreadCollaboration } from "../transcript/collaboration/thread-collaboration.ts";
import type { OpenThread } from "./open-thread.ts";

type LinkedPlaceOptions = {
  open: OpenThread;
  scroll: TranscriptScroll;
  content: Readonly<Ref<HTMLElement | null>>;
  comments: ThreadCollaboration;
  /** The thread is on screen. */
  ready: Readonly<Ref<boolean>>;
};

const ANCHOR = /^(prompt|response|comment)-([\da-f-]{36})$/;
/** An answer may have to be loaded before it is there. */
const APPEARS_MS = 10_000;

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** Leads to what a link names: a prompt, its answer or a comment, also where it is not drawn yet. */
export function useLinkedPlace({ open, scroll, content, comments, ready }: LinkedPlaceOptions): void {
  const { location } = useProductServices().navigation;
  let newest = 0;

  async function goTo(anchor: string): Promise<void> {
    const mine = ++newest;
    const [, kind, id] = ANCHOR.exec(anchor) ?? [];
    if (!id) return;
    const moves = scroll.moves.value;
    const giveUpAt = performance.now() + APPEARS_MS;
    while (mine === newest && scroll.moves.value === moves && performance.now() < giveUpAt) {
      const turn = kind === "comment" ? turnOfComment(id) : turnOf(id);
      if (turn) open.draw(turn);
      await nextFrame();
      const element = content.value?.querySelector(`#${CSS.escape(anchor)}`);
      if (!element) continue;
      scroll.detach();
      return scroll.anchorTo(element, { hold: true });
    }
  }

  /** A reviewer's run, for one, is drawn with the turn that it worked for. */
  function turnOf(runId: string): string | undefined {
    const run = open.runs.value.find(({ id }) => id === runId);
    return run?.parentRunId ? turnOf(run.parentRunId) : run?.id;
  }
  function turnOfComment(commentId: string): string | undefined {
    const at = comments.byId(comments.entryForHash(commentId) ?? "")?.occurredAt;
    return at && open.runsAsc.value.findLast(({ startedAt }) => startedAt <= at)?.id;
  }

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
