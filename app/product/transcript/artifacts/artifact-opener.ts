import { type InjectionKey, onScopeDispose, type Ref, shallowReadonly, shallowRef, watch } from "vue";
import { useRoute, useRouter } from "vue-router";
import type { ArtifactPreview } from "#ipc/artifacts.ts";
import { toast } from "#kit/toast.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { PreviewService } from "../../shell/services/environment/preview-service.ts";

/** Opens the pages that agents write or publish in the preview of the thread. A failure has a message for the person. */
export type ArtifactOpener = {
  /** What the preview shows in place of an app. */
  previewArtifact: Readonly<Ref<Pick<ArtifactPreview, "filePath" | "url"> | null>>;
  open(filePath: string): Promise<void>;
  openPublished(slug: string, signal?: AbortSignal): Promise<void>;
  close(): void;
};
export const artifactOpenerKey: InjectionKey<ArtifactOpener> = Symbol("tarn.artifact-opener");

type ArtifactOpenerOptions = {
  threadId: string;
  service: Pick<PreviewService, "openArtifact">;
  /** Brings the preview to the front. */
  openPreview(): Promise<unknown>;
};

/**
 * Makes the opener that a thread's page provides, and opens the artifact that the page's address names. Of several that
 * are opened at once the newest is shown.
 */
export function useArtifactOpener({ threadId, service, openPreview }: ArtifactOpenerOptions): ArtifactOpener {
  const route = useRoute();
  const router = useRouter();
  const previewArtifact = shallowRef<Pick<ArtifactPreview, "filePath" | "url"> | null>(null);
  let newest = 0;
  onScopeDispose(() => newest++);

  async function show(target: { filePath: string } | { slug: string }, signal?: AbortSignal): Promise<void> {
    const number = ++newest;
    const { filePath, url } = await service.openArtifact({ threadId, ...target }, { signal });
    if (signal?.aborted || number !== newest) return;
    previewArtifact.value = { filePath, url };
    await openPreview();
  }
  const opener: ArtifactOpener = {
    previewArtifact: shallowReadonly(previewArtifact),
    open: (filePath) => show({ filePath }),
    openPublished: (slug, signal) => show({ slug }, signal),
    close() {
      newest++;
      previewArtifact.value = null;
    },
  };

  async function openLinked(slug: string, signal: AbortSignal): Promise<void> {
    const { path } = route;
    try {
      await opener.openPublished(slug, signal);
    } catch (error) {
      if (signal.aborted) return;
      toast.error(failureMessage(error, "Could not open artifact."), {
        action: { label: "Try again", onClick: () => void (signal.aborted || openLinked(slug, signal)) },
      });
      return;
    }
    if (signal.aborted || route.path !== path) return;
    const { artifact: _opened, ...query } = route.query;
    await router.replace({ path, query, hash: route.hash });
  }
  watch(
    () => route.query["artifact"],
    (slug, _before, onCleanup) => {
      if (typeof slug !== "string" || !slug) return;
      const life = new AbortController();
      onCleanup(() => life.abort());
      void openLinked(slug, life.signal);
    },
    { immediate: true },
  );

  return opener;
}
