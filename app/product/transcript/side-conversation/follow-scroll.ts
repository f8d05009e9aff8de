/*
 * Scrolls a box to its end whenever its content grows or a post arrives, as long as the reader
 * follows. Scrolling up ends that, and coming near the end resumes it.
 */
import { useEventListener, useResizeObserver } from "@vueuse/core";
import { nextTick, type Ref, ref, watch } from "vue";

const END_PX = 40;

/** Keeps the end of a growing talk in view, unless the reader has gone back in it. */
export function useFollowScroll(
  container: Readonly<Ref<HTMLElement | null>>,
  content: Readonly<Ref<HTMLElement | null>>,
  /** Changes with each new post; empty while there is none. */
  latestPost: () => string,
  { alwaysFollowNewPosts = false } = {},
) {
  const hasNewReply = ref(false);
  let follows = true;
  let place = 0;

  function stick(): void {
    const box = container.value;
    if (!follows || !box) return;
    box.scrollTop = box.scrollHeight;
    // Read back, because the browser limits the value: 1000 px of content in a 400 px box stops at
    // 600. The next scroll event is compared with this.
    place = box.scrollTop;
  }
  function onScroll(): void {
    const { scrollTop, scrollHeight, clientHeight } = container.value!;
    // Any move upwards counts, even within the last 40 px, or small steps back would be undone.
    if (scrollTop < place) follows = false;
    else if (scrollHeight - clientHeight - scrollTop < END_PX) follows = true;
    place = scrollTop;
    if (follows) hasNewReply.value = false;
  }
  useEventListener(container, "scroll", onScroll, { passive: true });
  useResizeObserver(content, stick);
  watch(latestPost, async (post) => {
    if (!post) return;
    if (alwaysFollowNewPosts) {
      follows = true;
      hasNewReply.value = false;
    } else if (!follows) hasNewReply.value = true;
    // The new post has to be drawn before the height is read.
    await nextTick();
    stick();
  });

  return {
    onScroll,
    hasNewReply,
    jumpToLatest(): void {
      follows = true;
      hasNewReply.value = false;
      stick();
    },
  };
}
