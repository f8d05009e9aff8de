import { watch } from "vue";

type Options = {
  getHtml(): string;
  getStreaming(): boolean;
  post(html: string, isFinal: boolean): void;
  intervalMs?: number;
};

/** Sends a frame the markup while it comes: not at each word, and the whole of it as soon as it is there. */
export function createWireframeStreamPoster({ getHtml, getStreaming, post, intervalMs = 160 }: Options) {
  let isReady = false;
  let postedAt = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function send(): void {
    clearTimeout(timer);
    timer = undefined;
    postedAt = performance.now();
    post(getHtml(), !getStreaming());
  }

  const stop = watch([getHtml, getStreaming], () => {
    if (!isReady) return;
    const rest = postedAt + intervalMs - performance.now();
    if (!getStreaming() || rest <= 0) send();
    else timer ??= setTimeout(send, rest);
  });

  return {
    /** The frame listens from now on. */
    markReady(): void {
      isReady = true;
      send();
    },
    dispose(): void {
      stop();
      clearTimeout(timer);
    },
  };
}
