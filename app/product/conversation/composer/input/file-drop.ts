import { useEventListener } from "@vueuse/core";
import type { Ref } from "vue";
import { useComposerOnScreen } from "./composer-on-screen.ts";
import type { PromptInputContext } from "./prompt-input-context.ts";

const holdsFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes("Files") ?? false;

/** Takes dropped files into a prompt: with `anywhere` all that are dropped in the window while `element` is on screen. */
export function useFileDrop(
  { addFiles }: PromptInputContext,
  element: Readonly<Ref<HTMLElement | null>>,
  anywhere = () => true,
) {
  /** Whoever allows the drag gets the drop; one of anything but files goes its usual way. */
  function allowFiles(event: DragEvent): void {
    if (holdsFiles(event)) event.preventDefault();
  }
  function takeFiles(event: DragEvent): void {
    if (!holdsFiles(event)) return;
    event.preventDefault();
    event.stopPropagation();
    addFiles(event.dataTransfer!.files);
  }

  const isOnScreen = useComposerOnScreen(element);
  useEventListener(document, "dragover", (event) => anywhere() && isOnScreen(event) && allowFiles(event));
  useEventListener(document, "drop", (event) => anywhere() && isOnScreen(event) && takeFiles(event));
  return { allowFiles, takeFiles };
}
