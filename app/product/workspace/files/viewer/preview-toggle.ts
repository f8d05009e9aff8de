/*
 * Decides whether the file in view can be previewed, and from which address. Everything is
 * computed from the current file state and the editor's text; the only state of its own is whether
 * the preview is visible, which ends when the path changes.
 */
import { computed, type Ref, ref, watch } from "vue";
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
  previewUrl: (threadId: string, filePath: string, version: string) => string;
};

/** Shows a file as what it is in place of its text, where the window can draw it. */
export function useFilePreviewToggle({ state, buffer, threadId, previewUrl }: PreviewToggleOptions) {
  const visible = ref(false);

  const previewState = computed(() => {
    const current = state();
    return current.kind === "text" || current.kind === "binary" ? current : null;
  });
  const kind = computed(() => previewState.value && workspaceFilePreviewKind(previewState.value.ext));
  // An SVG is text to the editor but media to the preview, so it is treated apart from the other
  // textual kinds.
  const isDrawing = computed(() => previewState.value?.kind === "text" && previewState.value.ext === "svg");
  const canPreview = computed(() => {
    // The content and the kind have to agree: a binary file whose extension stands for a textual
    // kind has no preview.
    if (!previewState.value || !kind.value) return false;
    if (previewState.value.kind === "text") return workspaceFilePreviewIsText(kind.value) || isDrawing.value;
    return !workspaceFilePreviewIsText(kind.value);
  });

  function hide(): void {
    visible.value = false;
  }
  // Only the path is watched, so a new version of the same file keeps its preview open.
  watch(() => previewState.value?.path, hide);

  return {
    visible,
    previewState,
    kind: kind as Readonly<Ref<WorkspaceFilePreviewKind | null>>,
    canPreview,
    /** Where the previewed media comes from. A drawing follows its text. */
    source: computed(() => {
      const current = previewState.value;
      if (!visible.value || !current) return undefined;
      if (current.kind === "binary") return previewUrl(threadId, current.path, current.version);
      // Other textual previews have no address, though they can be visible.
      if (!isDrawing.value) return undefined;
      // Built from the editor's text, so edits show before they are saved. The encoding is needed
      // because a # in the drawing would otherwise end the data and begin a fragment.
      return `data:${workspaceFilePreviewMimeType("svg")};charset=utf-8,${encodeURIComponent(buffer.value)}`;
    }),
    buttonLabel: computed(() => {
      if (!visible.value) return "View";
      return previewState.value?.kind === "text" ? "Edit" : "Hide";
    }),
    hide,
    toggle(): void {
      if (canPreview.value) visible.value = !visible.value;
    },
  };
}
