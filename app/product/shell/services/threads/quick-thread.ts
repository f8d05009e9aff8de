import { readonly, ref } from "vue";

type QuickThreadHost = {
  /** The new-thread page is on screen, and with it a composer for the same prompt. */
  isPageShown(): boolean;
  openPage(projectId: string | null): unknown;
};

/** The composer for a new thread that lies over any other page. */
export function createQuickThread({ isPageShown, openPage }: QuickThreadHost) {
  const isOpen = ref(false);
  const started = ref(0);

  return {
    isOpen: readonly(isOpen),
    /** Rises with each thread that was started while its page stayed away. */
    started: readonly(started),
    open(): void {
      isOpen.value = !isPageShown();
    },
    close(): void {
      isOpen.value = false;
    },
    /** Goes on with the prompt on the page, which has room for more. */
    expand(projectId: string | null): void {
      isOpen.value = false;
      openPage(projectId);
    },
    countStart(): void {
      started.value++;
    },
  };
}
