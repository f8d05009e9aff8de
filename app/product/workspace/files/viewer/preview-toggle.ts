import { computed, type Ref, ref, shallowRef, watch } from "vue";
import {
  type WorkspaceFilePreviewKind,
  workspaceFilePreviewIsText,
  workspaceFilePreviewKind,
  workspaceFilePreviewMimeType,
} from "#shared/workspace/file-previews.ts";
import type { FileState } from "../file-state.ts";

type PreviewToggleOptions = {
  state: () => FileState;
  /** The text in the editor. */
  buffer: Readonly<Ref<string>>;
  threadId: string;
  previewUrl?: ((threadId: string, filePath: string) => string) | undefined;
};

/** Shows a file as what it is in place of its text, where the window can draw it. */
export function useFilePreviewToggle({ state, buffer, threadId, previewUrl }: PreviewToggleOptions) {
  const visible = ref(false);
  const mediaUrl = shallowRef<string>();

  const previewState = computed(() => {
    const current = state();
    return current.kind === "text" || current.kind === "binary" ? current : null;
  });
  const kind = computed(() => previewState.value && workspaceFilePreviewKind(previewState.value.ext));
  const isDrawing = computed(() => previewState.value?.kind === "text" && previewState.value.ext === "svg");
  const canPreview = computed(() => {
    if (!previewState.value || !kind.value) return false;
    if (previewState.value.kind === "text") return workspaceFilePreviewIsText(kind.value) || isDrawing.value;
    return !workspaceFilePreviewIsText(kind.value) && previewUrl !== undefined;
  });

  function hide(): void {
    visible.value = false;
    mediaUrl.value = undefined;
  }
  watch(() => previewState.value?.path, hide);

  return {
    visible,
    previewState,
    kind: kind as Readonly<Ref<WorkspaceFilePreviewKind | null>>,
    canPreview,
    /** Where the previewed media comes from. A drawing follows its text. */
    source: computed(() => {
      if (!visible.value || !isDrawing.value) return mediaUrl.value;
      return `data:${workspaceFilePreviewMimeType("svg")};charset=utf-8,${encodeURIComponent(buffer.value)}`;
    }),
    buttonLabel: computed(() => {
      if (!visible.value) return "View";
      return previewState.value?.kind === "text" ? "Edit" : "Hide";
    }),
    hide,
    toggle(): void {
      const current = previewState.value;
      if (!current || !canPreview.value) return;
      if (visible.value) return hide();
      if (current.kind === "binary") mediaUrl.value = previewUrl!(threadId, current.path);
      visible.value = true;
    },
  };
}
