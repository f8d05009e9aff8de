import { useEventListener } from "@vueuse/core";
import { computed, onBeforeUnmount, type Ref, ref, watch } from "vue";
import type { ThreadModeSetting } from "#shared/product/thread-vocabulary.ts";
import type { ModeOption } from "../../../shell/services/capabilities/composer-modes.ts";
import type { ConversationClient } from "../../../shell/services/conversation/conversation-client.ts";
import type { ProductServices } from "../../../shell/services/host/local-services.ts";

type ThreadModeOptions = {
  /** As it was loaded last; null while the thread is not there. */
  stored: () => ThreadModeSetting | null;
  /** What the thread is to start with; null unless it is still to start. */
  initial: () => ThreadModeSetting | null;
  modes: Readonly<Ref<readonly ModeOption[]>>;
  preferences: Pick<ProductServices["preferences"], "patchConversation">;
  runs: Pick<ConversationClient["runs"], "setMode">;
};

/** So much quiet sends the mode, when the person tries one after the other. */
const PAUSE = 300;

/** The mode of a thread's next prompts. Runs take the one that is stored, so it has to arrive before them. */
export function useThreadMode({ stored, initial, modes, preferences, runs }: ThreadModeOptions) {
  /** What the person chose, until the thread is loaded with it. */
  const chosen = ref<ThreadModeSetting | null>(null);
  let timer: ReturnType<typeof setTimeout> | undefined;
  let waiting: ThreadModeSetting | null = null;
  let sending: Promise<void> = Promise.resolve();

  watch(stored, (mode) => {
    if (waiting === mode) waiting = null;
    if (waiting) sendLater();
    else chosen.value = null;
  });

  function sendLater(): void {
    clearTimeout(timer);
    timer = setTimeout(send, PAUSE);
  }
  function send(): void {
    clearTimeout(timer);
    const mode = waiting;
    if (!mode || initial()) return; // what is still to start can't take it yet
    waiting = null;
    // At once: a page that closes ends its client in the same moment.
    sending = store(mode);
    sending.catch(() => {}); // whoever sends a prompt hears of it
  }
  async function store(mode: ThreadModeSetting): Promise<void> {
    try {
      await runs.setMode(mode);
    } catch (error) {
      if (error instanceof DOMException && error.name === "AbortError") return; // the answer has no page to come to
      console.error("[thread] updateModeSetting failed", error);
      if (!waiting) chosen.value = null;
      throw new Error("The mode could not be changed, so the prompt was not sent. Try again.", { cause: error });
    }
  }
  onBeforeUnmount(send);
  useEventListener(window, "pagehide", send);

  return {
    modeSetting: computed(() => chosen.value ?? stored() ?? initial() ?? "auto"),
    onModeSettingChange(mode: ThreadModeSetting): void {
      const option = modes.value.find(({ value }) => value === mode);
      if (!option || option.availability.state === "unavailable") return;
      chosen.value = mode;
      void preferences.patchConversation({ defaultModeSetting: mode });
      waiting = mode;
      if (stored()) sendLater(); // else once the thread is there
    },
    /** Resolves once the thread has the mode that is shown; fails, once, when it could not be changed. */
    async settle(): Promise<void> {
      send();
      const current = sending;
      sending = Promise.resolve();
      await current;
    },
  };
}
