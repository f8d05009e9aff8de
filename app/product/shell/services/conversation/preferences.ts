import { computed, readonly, ref, shallowRef } from "vue";
import { type ConversationPreferencesPatch, DEFAULT_PREFERENCES } from "#ipc/app.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";

/** What the person prefers in conversations: what main confirmed last, under the changes that are on their way to it. */
export function createPreferencesStore({ bridge }: { bridge: WindowBridge }) {
  const confirmed = shallowRef(DEFAULT_PREFERENCES);
  const underWay = shallowRef<readonly ConversationPreferencesPatch[]>([]);
  const ready = ref(false);
  /** Counts reads and replies, to tell which of two answers is the newer one. */
  let clock = 0;
  let confirmedAt = 0;

  async function refresh(): Promise<void> {
    const startedAt = ++clock;
    try {
      const preferences = await callOperation(bridge, "app.preferences.get");
      // A reply to a change that came meanwhile is newer than this answer may be.
      if (startedAt > confirmedAt) {
        confirmed.value = preferences;
        confirmedAt = startedAt;
      }
    } catch {
      // What is known stays; the next recovery of the controller reads again.
    } finally {
      ready.value = true;
    }
  }

  /** Shows the change at once and sends it. One that could not be saved is taken back. */
  async function patchConversation(changes: ConversationPreferencesPatch): Promise<void> {
    const patch = Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== undefined));
    underWay.value = [...underWay.value, patch];
    try {
      confirmed.value = await callOperation(bridge, "app.preferences.patch", patch);
      confirmedAt = ++clock;
    } catch {
      // The value that shows again says that the change was not saved.
    } finally {
      underWay.value = underWay.value.filter((other) => other !== patch);
    }
  }

  void refresh();

  return {
    conversation: computed(() => Object.assign({}, confirmed.value, ...underWay.value) as typeof confirmed.value),
    /** The preferences were read, or could not be. */
    ready: readonly(ready),
    refresh,
    patchConversation,
  };
}
