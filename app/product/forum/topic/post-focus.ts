import { nextTick, onMounted, onScopeDispose, type Ref, readonly, ref, watch } from "vue";

const SETTLE_MS = 450;
const HIGHLIGHT_MS = 2_500;

type PostFocusOptions = {
  /** The part of the address that points out a post, without `#`. */
  anchor: Readonly<Ref<string | null>>;
  topic: Readonly<Ref<{ posts: readonly { id: string; author: { userId: string | null } }[] } | null>>;
  topicId: Readonly<Ref<string>>;
  viewerUserId: Readonly<Ref<string | null>>;
};

/** Leads the person to single posts of a topic, and knows which came since they opened it. */
export function useForumPostFocus({ anchor, topic, topicId, viewerUserId }: PostFocusOptions) {
  const highlightedPostId = ref<string | null>(null);
  const newReplyIds = ref<readonly string[]>([]);
  const timers = new Set<ReturnType<typeof setTimeout>>();
  const forgetTimers = () => {
    for (const timer of timers) clearTimeout(timer);
    timers.clear();
  };
  onScopeDispose(forgetTimers);

  async function focusPost(id: string, behavior: ScrollBehavior = "smooth"): Promise<void> {
    await nextTick();
    const post = document.getElementById(`post-${id}`);
    if (!post) return;
    forgetTimers();
    post.scrollIntoView({ behavior, block: "center" });
    highlightedPostId.value = id;
    // What loads meanwhile would push it away.
    timers.add(setTimeout(() => post.scrollIntoView({ behavior: "instant", block: "center" }), SETTLE_MS));
    timers.add(setTimeout(() => (highlightedPostId.value = null), HIGHLIGHT_MS));
  }

  function focusAnchor(behavior: ScrollBehavior): void {
    const id = /^post-(.+)$/.exec(anchor.value ?? "")?.[1];
    if (id && topic.value) void focusPost(id, behavior);
  }
  onMounted(() => focusAnchor("instant"));
  watch(topic, (_now, before) => before || focusAnchor("instant"), { flush: "post" });
  watch(anchor, () => focusAnchor("smooth"), { flush: "post" });

  /** The posts that the person has had on screen; null before the first. */
  let seen: Set<string> | null = null;
  watch(
    topicId,
    () => {
      seen = null;
      newReplyIds.value = [];
    },
    { flush: "sync" },
  );
  watch(
    () => topic.value?.posts,
    (posts) => {
      if (!posts) return;
      const known = seen;
      seen = new Set([...(known ?? []), ...posts.map(({ id }) => id)]);
      if (!known) return;
      const isViewers = (userId: string | null) => userId !== null && userId === viewerUserId.value;
      const added = posts.filter(({ id, author }) => !known.has(id) && !isViewers(author.userId));
      if (added.length > 0) newReplyIds.value = [...newReplyIds.value, ...added.map(({ id }) => id)];
    },
    { immediate: true },
  );

  return {
    highlightedPostId: readonly(highlightedPostId),
    focusPost,
    newReplyIds: readonly(newReplyIds),
    /** A reply that the person has come to by themselves is not new any more. */
    seeReply(id: string): void {
      newReplyIds.value = newReplyIds.value.filter((other) => other !== id);
    },
    jumpToNewReplies(): void {
      const [first] = newReplyIds.value;
      newReplyIds.value = [];
      if (first) void focusPost(first);
    },
  };
}
