/*
 * Turns key presses anywhere in the window into opening the palette or a new thread. A pure
 * matcher decides what a press means from the key, its target, the platform and whether Control+A
 * came just before. The listener holds that last bit of state in a timer and carries out the
 * action.
 */
import { useEventListener, useTimeoutFn } from "@vueuse/core";
import { onMac } from "../../base/key-names.ts";
import { editsText, isTextEditing, keepsItsKeys } from "../../base/key-targets.ts";
import { usePalette } from "../../base/shell-layout.ts";
import { useAppService } from "../../services/host/app-service.ts";

export type ShortcutAction = "arm-prefix" | "toggle-palette" | "new-thread";

/** How long after Control+A its second key counts. */
const ARMED_MS = 1_500;

type KeyPress = Pick<
  KeyboardEvent,
  "key" | "metaKey" | "ctrlKey" | "altKey" | "shiftKey" | "defaultPrevented" | "isComposing" | "target"
>;

/** What a key press means anywhere in the window, or null when it keeps its own meaning. */
export function matchGlobalShortcut(
  press: KeyPress,
  { mac, prefixArmed }: { mac: boolean; prefixArmed: boolean },
): ShortcutAction | null {
  if (press.defaultPrevented || press.isComposing) return null;
  const key = press.key.toLowerCase();
  // Modifiers are joined in a fixed order and compared whole, so "ctrl+shift" does not pass for
  // "ctrl".
  const held = [press.metaKey && "meta", press.ctrlKey && "ctrl", press.altKey && "alt", press.shiftKey && "shift"]
    .filter(Boolean)
    .join("+");

  if (prefixArmed && key === "s" && held === "" && !isTextEditing(press.target)) return "toggle-palette";
  if (!prefixArmed && key === "a" && held === "ctrl" && !isTextEditing(press.target)) return "arm-prefix";
  if (keepsItsKeys(press.target) || editsText(press, mac)) return null;
  if (key === "n" && held === (mac ? "meta" : "ctrl")) return "new-thread";
  // Unlike N, K allows further modifiers, such as Shift.
  if (key === "k" && (press.metaKey || press.ctrlKey)) return "toggle-palette";
  return null;
}

/** Listens for the keys that work everywhere in the window, before any page does. */
export function useGlobalShortcuts(): void {
  const quickThread = useAppService("shell.quickThread")!;
  const palette = usePalette();
  // The callback is empty because only the pending state matters: it is the armed prefix.
  const prefix = useTimeoutFn(() => {}, ARMED_MS, { immediate: false });

  useEventListener(
    window,
    "keydown",
    (event) => {
      // Must be read before `stop`, which clears it. Any key uses the prefix up, whether it
      // matches or not.
      const prefixArmed = prefix.isPending.value;
      prefix.stop();
      const action = matchGlobalShortcut(event, { mac: onMac, prefixArmed });
      // The press goes on to the page, since arming does not claim it.
      if (action === "arm-prefix") return prefix.start();
      if (!action || (action === "new-thread" && quickThread.isOpen.value)) return;
      event.preventDefault();
      event.stopPropagation();
      if (action === "toggle-palette") return palette.toggle();
      palette.setOpen(false);
      quickThread.open();
    },
    { capture: true },
  );
}
