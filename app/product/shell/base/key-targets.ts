import { onMac } from "./key-names.ts";

const NOT_TYPED_INTO = ["button", "checkbox", "color", "file", "image", "radio", "range", "reset", "submit"];

/** Whether keys pressed there write text. */
export function isTextEditing(target: EventTarget | null): boolean {
  if (!(target instanceof HTMLElement)) return false;
  // The field of a code editor is no element that the browser knows as one.
  if (keepsItsKeys(target)) return true;
  if (target instanceof HTMLInputElement) return !NOT_TYPED_INTO.includes(target.type);
  return target instanceof HTMLTextAreaElement || target.isContentEditable;
}

/** Whether the target is a terminal or an editor that has a use of its own for every key, marked `data-own-keys`. */
export function keepsItsKeys(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest("[data-own-keys]") !== null;
}

/** Whether the keys are left to the text where they are pressed: on a Mac Control with a letter edits every text. */
export function editsText(
  press: Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey" | "target">,
  mac = onMac,
): boolean {
  const { key, ctrlKey, metaKey, altKey, shiftKey, target } = press;
  return mac && ctrlKey && !metaKey && !altKey && !shiftKey && /^[a-z]$/i.test(key) && isTextEditing(target);
}
