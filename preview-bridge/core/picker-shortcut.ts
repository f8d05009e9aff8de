import type { WindowLink } from "./window-link.ts";

/** Hands the window its own shortcut when it is pressed in the page, unless the page has a use for it. */
export function relayPickerShortcut(link: WindowLink): void {
  window.addEventListener("keydown", (event) => {
    const isC = event.code === "KeyC" || event.key.toLowerCase() === "c";
    if (!isC || !event.shiftKey || event.altKey || !(event.metaKey || event.ctrlKey)) return;
    if (event.defaultPrevented || event.isComposing) return;
    event.preventDefault();
    link.post({ type: "tarn:picker-shortcut", ts: Date.now() });
  });
}
