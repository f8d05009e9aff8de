import { computed, type Ref, ref, watch } from "vue";
import type { LocalForumTopicReply } from "#ipc/forum.ts";

const PORTION = 100;

type LatestPostsOptions = {
  topic: Readonly<Ref<LocalForumTopicReply | null>>;
  /** The part of the address that points out a post, without `#`. */
  anchor: Readonly<Ref<string | null>>;
  /** So many posts at the beginning of the topic are always shown, and not among these. */
  lead: number;
};

/** The latest posts of a topic, which may be long. Who wants the earlier ones asks for them. */
export function useLatestPosts({ topic, anchor, lead }: LatestPostsOptions) {
  const leftOut = ref(0);
  watch(
    [topic, anchor],
    ([now], [before] = [null, null]) => {
      if (!now) return;
      if (now.id !== before?.id) leftOut.value = Math.max(0, now.posts.length - lead - PORTION);
      const wanted = now.posts.findIndex(({ id }) => `post-${id}` === anchor.value);
      if (wanted >= lead) leftOut.value = Math.min(leftOut.value, wanted - lead);
    },
    { immediate: true, flush: "sync" },
  );
  return {
    latest: computed(() => topic.value?.posts.slice(lead + leftOut.value) ?? []),
    /** What the button for the earlier ones says, or null when all are shown. */
    earlier: computed(() => {
      if (leftOut.value === 0) return null;
      const count = leftOut.value > PORTION ? `${PORTION} of ${leftOut.value}` : leftOut.value;
      return `Show ${count} earlier ${leftOut.value === 1 ? "reply" : "replies"}`;
    }),
    showEarlier(): void {
      leftOut.value = Math.max(0, leftOut.value - PORTION);
    },
  };
}
