import { type InjectionKey, inject } from "vue";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import type { PreviewPromptContext } from "#shared/preview-browser.ts";
import { createFrameCapture } from "./page-picture.ts";
import { ThreadPreview } from "./thread-preview.ts";

/** The live previews of all threads that this window has shown. */
export class WindowPreviews {
  /** Names this window to the agents whose steps it runs. */
  readonly clientId = clientIdOfWindow();
  readonly #threads = new Map<string, ThreadPreview>();
  readonly #captureFrame;

  constructor(bridge: Pick<WindowBridge, "invoke">) {
    this.#captureFrame = createFrameCapture(bridge);
  }

  of(threadId: string): ThreadPreview {
    let preview = this.#threads.get(threadId);
    if (!preview) {
      preview = new ThreadPreview(threadId, this.#captureFrame);
      this.#threads.set(threadId, preview);
    }
    return preview;
  }

  /** What a prompt says of the thread's preview; nothing when the agent may neither see nor open it. */
  promptContext(threadId: string, { allowOpen }: { allowOpen: boolean }): PreviewPromptContext | null {
    const preview = this.of(threadId);
    if (!preview.isOpen && !allowOpen) return null;
    if (allowOpen) preview.isPromised.value = true;
    return {
      clientId: this.clientId,
      activeTabId: preview.active.id,
      tabs: preview.describeTabs(),
      ...(allowOpen && { openOnCommand: true }),
    };
  }
}

const CLIENT_KEY = "tarn-local:preview-client";

/** Runs go on with the name that their prompt gave them, also when the window loads anew. A copy of it needs its own. */
function clientIdOfWindow(): string {
  const [load] = performance.getEntriesByType("navigation") as PerformanceNavigationTiming[];
  const known = load?.type === "navigate" ? null : sessionStorage.getItem(CLIENT_KEY);
  const clientId = known ?? crypto.randomUUID();
  sessionStorage.setItem(CLIENT_KEY, clientId);
  return clientId;
}

export const windowPreviewsKey: InjectionKey<WindowPreviews> = Symbol("tarn.window-previews");

export function useWindowPreviews(): WindowPreviews {
  const previews = inject(windowPreviewsKey, null);
  if (!previews) throw new Error("The window has no previews: the host must provide them.");
  return previews;
}
