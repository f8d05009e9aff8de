/**
 * Sends a key with its modifiers, such as "Control+Shift+K", and does what browsers do by themselves for Enter and Escape.
 * False when nothing came of it but the events.
 */
export function pressKeys(keys: string, target: Element): boolean {
  const names = keys.split("+");
  const name = names.at(-1) ?? "";
  const init: KeyboardEventInit = {
    key: name === "Space" ? " " : name,
    code: codeOf(name),
    ctrlKey: names.includes("Control") || names.includes("Ctrl"),
    metaKey: names.includes("Meta"),
    altKey: names.includes("Alt"),
    shiftKey: names.includes("Shift"),
    bubbles: true,
    cancelable: true,
    composed: true,
  };
  const dialog = Array.from(document.querySelectorAll<HTMLDialogElement>("dialog:modal")).at(-1);
  const isAllowed = target.dispatchEvent(new KeyboardEvent("keydown", init));
  target.dispatchEvent(new KeyboardEvent("keyup", init));
  if (!isAllowed) return true;
  if (init.key === "Enter") return submitFrom(target);
  if (init.key !== "Escape" || !dialog?.open) return false;
  dialog.requestClose();
  return true;
}

/** The place of a key on the keyboard. */
function codeOf(name: string): string {
  if (/^[a-z]$/i.test(name)) return `Key${name.toUpperCase()}`;
  if (/^\d$/.test(name)) return `Digit${name}`;
  return name === " " ? "Space" : name;
}

function submitFrom(target: Element): boolean {
  // There Enter begins a new line, or opens the list.
  if (target.matches("textarea, select")) return false;
  const { form } = target as Partial<HTMLInputElement>;
  if (target.matches("button, [type=button i], [type=reset i]")) (target as HTMLElement).click();
  else if (form) form.requestSubmit();
  else return false;
  return true;
}
