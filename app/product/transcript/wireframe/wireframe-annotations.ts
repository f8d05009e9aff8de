import { computed, inject, onScopeDispose, type Ref, ref, shallowRef, watch } from "vue";
import type { WireframeAnnotation } from "#ipc/wireframes.ts";
import type { ThreadMessage } from "../../shell/services/comments/thread-message.ts";
import { productServicesKey } from "../../shell/services/host/product-services.ts";
import { useThreadId } from "../thread-id.ts";

const ERROR_SHOWN_MS = 2_500;

/** The comments that are pinned to a wireframe, which gets its id once it is complete. Null outside of a thread. */
export function useWireframePins(source: Readonly<Ref<string>>, streaming: Readonly<Ref<boolean>>) {
  const services = inject(productServicesKey, null);
  const threadId = useThreadId();
  const capability = services?.capabilities.use("transcript.wireframes", { kind: "app" });
  if (!services || !threadId || !capability?.supported) return null;
  const { service } = capability;

  const wireframeId = ref<string | null>(null);
  const annotations = shallowRef<readonly WireframeAnnotation[]>([]);
  const loadFailed = ref(false);
  let timer: ReturnType<typeof setTimeout> | undefined;
  onScopeDispose(() => clearTimeout(timer));

  async function load(): Promise<void> {
    const id = wireframeId.value;
    if (!id) return;
    try {
      const answer = await service.annotations(id);
      if (id === wireframeId.value) annotations.value = answer.annotations;
    } catch {
      if (id !== wireframeId.value) return;
      loadFailed.value = true;
      clearTimeout(timer);
      timer = setTimeout(() => {
        loadFailed.value = false;
      }, ERROR_SHOWN_MS);
    }
  }

  watch(
    [source, streaming],
    async ([markup, isStreaming]) => {
      if (isStreaming || !markup) return;
      // Without an id there is nothing to pin to, and the wireframe is shown as well as before.
      const id = await service.share({ threadId, source: markup }).catch(() => null);
      if (markup !== source.value) return;
      wireframeId.value = id;
      await load();
    },
    { immediate: true },
  );

  return {
    threadId,
    wireframeId,
    annotations,
    loadFailed,
    load,
    /** The comment that the page's address points out. */
    focused: computed(() => {
      const { wireframeId: id, wireframeAnnotation } = services.navigation.location.value.focus;
      return id && wireframeAnnotation ? { wireframeId: id, annotationId: wireframeAnnotation } : null;
    }),
    /** Puts a reply where it belongs, so that it is there before the list is read again. */
    addReply(parentId: string, { id, body, authorName, occurredAt }: ThreadMessage): void {
      const reply: WireframeAnnotation["replies"][number] = {
        id,
        body,
        authorName,
        authorAvatarUrl: null,
        occurredAt: occurredAt.toISOString(),
        mentionedUser: null,
        mentionedUsers: [],
        consultation: null,
      };
      annotations.value = annotations.value.map((annotation) =>
        annotation.id === parentId
          ? { ...annotation, replies: [...annotation.replies.filter((other) => other.id !== id), reply] }
          : annotation,
      );
    },
  };
}
