/** Sends a key with its modifiers, such as "Control+Shift+K", and does what browsers do by themselves for Enter and Escape. */
export function pressKeys(keys: string, target: Element): void {
  const names = keys.split("+");
  const init: KeyboardEventInit = {
    key: names.at(-1) ?? "",
    ctrlKey: names.includes("Control") || names.includes("Ctrl"),
    metaKey: names.includes("Meta"),
    altKey: names.includes("Alt"),
    shiftKey: names.includes("Shift"),
    bubbles: true,
    cancelable: true,
  };
  const dialog = Array.from(document.querySelectorAll<HTMLDialogElement>("dialog:modal")).at(-1);
  const isAllowed = target.dispatchEvent(new KeyboardEvent("keydown", init));
  target.dispatchEvent(new KeyboardEvent("keyup", init));
  if (!isAllowed) return;
  if (init.key === "Enter") submitFrom(target);
  if (init.key === "Escape" && dialog?.open) dialog.requestClose();
}

function submitFrom(target: Element): void {
  // There Enter begins a new line, or opens the list.
  if (target.matches("textarea, select")) return;
  if (target.matches("button, [type=button i], [type=reset i]")) (target as HTMLElement).click();
  else (target as Partial<HTMLInputElement>).form?.requestSubmit();
}
