import { useEventListener } from "@vueuse/core";
import { onMac } from "../shell/base/key-names.ts";
import { isTextEditing, keepsItsKeys } from "../shell/base/key-targets.ts";

type Undo = {
  run(): unknown;
  /** The fields that the person has written in since. */
  writtenIn: WeakSet<EventTarget>;
};

/** What the person can still take back, the newest last. */
const undos: Undo[] = [];

/** Offers an undo to the keyboard. The withdrawal answers whether it was still on offer. */
export function offerUndo(run: () => unknown): () => boolean {
  const undo = { run, writtenIn: new WeakSet<EventTarget>() };
  undos.push(undo);
  return () => {
    const index = undos.indexOf(undo);
    if (index >= 0) undos.splice(index, 1);
    return index >= 0;
  };
}

export const hasUndo = (): boolean => undos.length > 0;

export function undoNewest(): void {
  undos.at(-1)?.run();
}

/** What was written in the field has left it, so there is nothing in it to take back. */
export function forgetWriting(field: EventTarget): void {
  for (const { writtenIn } of undos) writtenIn.delete(field);
}

type KeyPress = Pick<KeyboardEvent, "key" | "metaKey" | "ctrlKey" | "altKey" | "shiftKey">;

/** Whether a key press asks for an undo on the person's own keyboard. */
export function isUndoPress({ key, metaKey, ctrlKey, altKey, shiftKey }: KeyPress, mac = onMac): boolean {
  return key.toLowerCase() === "z" && metaKey === mac && ctrlKey === !mac && !altKey && !shiftKey;
}

/** Whether a text field has words of its own to take back, which come before the newest change. */
function hasWords(field: EventTarget | null): boolean {
  // What is typed into a terminal never stands in its field.
  if (keepsItsKeys(field)) return true;
  if (!isTextEditing(field)) return false;
  const isEmpty = !(field as HTMLInputElement).value && !(field as HTMLElement).textContent;
  return !isEmpty || undos.at(-1)!.writtenIn.has(field!);
}

/** Takes back the newest change with the undo keys, unless what has the focus has a use for them. */
export function useUndoKeys(): void {
  useEventListener(window, "input", ({ target }) => {
    for (const { writtenIn } of undos) writtenIn.add(target!);
  });
  useEventListener(window, "keydown", (event) => {
    if (event.defaultPrevented || !isUndoPress(event) || !hasUndo() || hasWords(event.target)) return;
    event.preventDefault();
    undoNewest();
  });
}
