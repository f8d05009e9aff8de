import { useEventListener } from "@vueuse/core";
import { computed, type Ref, watch } from "vue";
import { toast } from "#kit/toast.ts";
import { onMac } from "../../../shell/base/key-names.ts";
import { isTextEditing, keepsItsKeys } from "../../../shell/base/key-targets.ts";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";
import { useThreadWorkspace } from "../../keys.ts";
import type { PreviewTab } from "../host/preview-tab.ts";

type PickerKeysOptions = {
  /** The picker may be used now. */
  enabled: () => boolean;
  toggle: () => void;
  picking: Readonly<Ref<boolean>>;
  /** Passes a key on to the page. */
  relay: (key: string) => void;
};

const PICKER_KEYS = ["Escape", "ArrowUp", "ArrowDown", "Enter", "Shift+Enter"];
const COMMAND_MS = 8_000;

/** Has the picker's keys act wherever the person is in the window. */
function usePickerKeys({ enabled, toggle, picking, relay }: PickerKeysOptions): void {
  const pane = useThreadWorkspace()?.pane;
  useEventListener(
    window,
    "keydown",
    (event) => {
      if (pane?.active.value === false || event.defaultPrevented || event.isComposing || !enabled()) return;
      const { altKey, ctrlKey, metaKey, shiftKey } = event;
      const take = (act: () => void) => {
        event.preventDefault();
        event.stopImmediatePropagation();
        act();
      };
      const isShortcut = event.key.toLowerCase() === "c" && shiftKey && !altKey;
      if (isShortcut && (onMac ? metaKey && !ctrlKey : ctrlKey && !metaKey)) {
        if (!isTextEditing(event.target)) take(toggle);
        // A browser would open its own developer tools over what the person writes.
        else if (!keepsItsKeys(event.target)) event.preventDefault();
        return;
      }
      const key = shiftKey ? `Shift+${event.key}` : event.key;
      const isForPicker = PICKER_KEYS.includes(key) && (key === "Escape" || !isTextEditing(event.target));
      if (picking.value && !altKey && !ctrlKey && !metaKey && isForPicker) take(() => relay(key));
    },
    { capture: true },
  );
}

/** Lets the person point at something in the page of the tab that they look at. */
export function useElementPicker(tab: () => PreviewTab, active: () => boolean) {
  const picking = computed(() => tab().state.pickerActive);
  async function tell(order: Promise<unknown>): Promise<void> {
    try {
      await order;
    } catch (error) {
      toast.error("Could not select in the page", { description: failureMessage(error, "Try again.") });
    }
  }
  const toggle = () => tell(tab().setPicker(!picking.value));
  const press = (key: string) => tell(tab().executeCommand("browser_picker_key", { key }, COMMAND_MS));

  usePickerKeys({ enabled: () => active() && tab().state.bridgeReady, toggle, picking, relay: press });
  watch([tab, () => tab().state.pickerShortcutPresses] as const, ([shown], [before]) => {
    // A page can claim the shortcut also while the person is elsewhere.
    if (shown === before && shown.hasFocus) void toggle();
  });
  return { toggle, finish: () => press("Finish") };
}
