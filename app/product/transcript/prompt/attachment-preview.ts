/*
 * Keeps the state of a preview whose content loads asynchronously. Each `show` takes a new turn
 * number, and an answer or failure is dropped when a later `show` or `cancel` has raised it.
 */
import { ref, shallowRef } from "vue";
import { failureMessage } from "../../shell/base/status/failure-message.ts";

/** Loads one thing at a time to be looked at; only the answer for the latest counts. */
export function useAttachmentPreview<Item, Content>(load: (item: Item) => Promise<Content>) {
  const open = ref(false);
  const loading = ref(false);
  const error = ref("");
  const attachment = shallowRef<Content | null>(null);
  const selected = shallowRef<Item | null>(null);
  let turn = 0;

  return {
    open,
    loading,
    error,
    attachment,
    selected,
    async show(item: Item): Promise<void> {
      const mine = ++turn;
      selected.value = item;
      attachment.value = null;
      error.value = "";
      loading.value = true;
      open.value = true;
      try {
        const content = await load(item);
        if (mine === turn) attachment.value = content;
      } catch (cause) {
        if (mine === turn) error.value = failureMessage(cause, "Could not load the file.");
      } finally {
        // Without this check an outdated load would end the loading state of the newer one.
        if (mine === turn) loading.value = false;
      }
    },
    // Leaves `open` and `selected` as they are.
    cancel(): void {
      turn++;
      loading.value = false;
    },
  };
}
