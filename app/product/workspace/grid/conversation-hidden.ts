/*
 * Remembers per thread whether its conversation is hidden, in a map shared through a store and in
 * localStorage. The map goes first, and storage answers only for threads that were not set in this
 * window.
 */
import { defineStore } from "pinia";
import { computed, getCurrentInstance, type MaybeRefOrGetter, shallowReactive, toValue } from "vue";

const keyOf = (threadId: string) => `tarn-local:workspace-conversation-hidden:${threadId}`;

const useHiddenStore = defineStore("workspace-conversation-hidden", () => ({
  hidden: shallowReactive(new Map<string, boolean>()),
}));

/** Whether the tools of a thread have taken the place of its conversation. */
export function useConversationHidden(threadId: MaybeRefOrGetter<string | null>) {
  // The app's own pinia is passed explicitly. The current instance exists only during setup, so
  // this has to be called there.
  const { hidden } = useHiddenStore(getCurrentInstance()!.appContext.config.globalProperties.$pinia);
  const conversationHidden = computed({
    get() {
      const id = toValue(threadId);
      // A stored false in the map counts too, since only undefined falls through to storage.
      return id !== null && (hidden.get(id) ?? isStored(id));
    },
    set(value) {
      const id = toValue(threadId);
      if (id === null) return;
      // Set before the storage is tried, so the change holds even when writing throws.
      hidden.set(id, value);
      try {
        localStorage.setItem(keyOf(id), String(value));
      } catch {
        // It lasts as long as the window.
      }
    },
  });
  return {
    conversationHidden,
    showConversation(): void {
      conversationHidden.value = false;
    },
    toggleConversation(): void {
      conversationHidden.value = !conversationHidden.value;
    },
  };
}

function isStored(threadId: string): boolean {
  try {
    return localStorage.getItem(keyOf(threadId)) === "true";
  } catch {
    return false;
  }
}
