/*
 * Loads a topic and then, without waiting for it, the work and follow state of its project. A
 * change of the id empties the page and loads openly; announced changes, the timer and a return to
 * the window load quietly. All of these go through `load`, where a counter lets only the newest
 * request write its answer.
 */
import { useDocumentVisibility, useIntervalFn } from "@vueuse/core";
import { computed, onScopeDispose, type Ref, readonly, ref, shallowRef, watch } from "vue";
import type { LocalForumTopicReply } from "#ipc/forum.ts";
import type { TarnTopicWork } from "#ipc/tarn.ts";
import { joinRefreshes } from "../../shell/base/joined-refresh.ts";
import { onThreadActivity } from "../../shell/base/shell-layout.ts";
import type { ForumService } from "../../shell/services/forum/forum-service.ts";

/** Posts are announced. A specialist who ends without one is not, so that the page looks this often. */
const LOOK_MS = 3_000;

/** One topic with its posts, as long as the calling page shows it. */
export function useOpenTopic(
  service: Pick<ForumService, "get" | "work" | "isFollowed">,
  topicId: Readonly<Ref<string>>,
) {
  const topic = shallowRef<LocalForumTopicReply | null>(null);
  const work = shallowRef<TarnTopicWork | null>(null);
  const isFollowed = ref(false);
  const isLoading = ref(false);
  const failure = shallowRef<unknown>(null);
  let latest = 0;
  // Raising the counter makes a request that is still under way outdated, so its answer is dropped
  // once the page is gone.
  onScopeDispose(() => latest++);

  async function load({ quietly = false } = {}): Promise<void> {
    const request = ++latest;
    const id = topicId.value;
    // A quiet load never clears the flag here. If it overtakes an open one, it becomes the latest
    // and ends the loading state for both.
    isLoading.value ||= !quietly;
    try {
      const loaded = await service.get(id);
      if (request !== latest) return;
      topic.value = keepUnchanged(topic.value, loaded);
      failure.value = null;
      void loadWork(loaded.projectId, id);
    } catch (error) {
      // Nobody who reads a topic loses it to a look that they did not ask for.
      if (request === latest && !(quietly && topic.value)) failure.value = error;
    } finally {
      if (request === latest) isLoading.value = false;
    }
  }

  async function loadWork(projectId: string, id: string): Promise<void> {
    const [known, followed] = await Promise.all([service.work(projectId), service.isFollowed(projectId)]);
    // The person may have gone to another topic meanwhile, whose work must not be overwritten.
    if (id !== topicId.value) return;
    work.value = known?.get(id) ?? null;
    isFollowed.value = followed;
  }

  // Runs synchronously, so that nothing can read the old topic under the new id.
  watch(
    topicId,
    () => {
      topic.value = null;
      work.value = null;
      void load();
    },
    { immediate: true, flush: "sync" },
  );

  const follow = joinRefreshes(() => load({ quietly: true }));
  onThreadActivity(({ kind }) => {
    if (kind === "change") void follow();
  });
  const visibility = useDocumentVisibility();
  // The timer runs only while the window is visible and the topic waits on somebody.
  const isAwaited = computed(() => visibility.value === "visible" && Boolean(topic.value?.waitingOn.length));
  const looking = useIntervalFn(follow, LOOK_MS, { immediate: false });
  watch(isAwaited, (awaited) => (awaited ? looking.resume() : looking.pause()), { immediate: true });
  // The timer rests while the window is hidden, so coming back looks at once.
  watch(visibility, (now) => now === "visible" && follow());

  return {
    topic,
    work,
    isFollowed: readonly(isFollowed),
    isLoading: readonly(isLoading),
    failure: readonly(failure),
    // Without options this is the open load: it shows as loading, and its failure is reported even
    // over a topic already on the page.
    refresh: () => load(),
    follow,
  };
}

/** What has not changed stays the same record, so that it is not drawn again. */
function keepUnchanged(before: LocalForumTopicReply | null, now: LocalForumTopicReply): LocalForumTopicReply {
  if (before?.id !== now.id) return now;
  const known = new Map(before.posts.map((post) => [post.id, post]));
  const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
  const posts = now.posts.map((post) => {
    const old = known.get(post.id);
    return old && isSame(old, post) ? old : post;
  });
  // With posts A and B before and A, B and C now, A and B keep their records but the array is new.
  // If nothing changed, the old array stays too, and watchers of `posts` do not run.
  const isAllSame = posts.length === before.posts.length && posts.every((post, place) => post === before.posts[place]);
  return { ...now, posts: isAllSame ? before.posts : posts };
}
