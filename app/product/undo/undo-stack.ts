import { onMac } from "../shell/base/key-names.ts";
import { isTextEditing } from "../shell/base/key-targets.ts";

type Undo = { run(): unknown };

/** What the person can still take back, the newest last. */
const undos: Undo[] = [];

/** Offers an undo to the keyboard. The withdrawal answers whether it was still on offer. */
export function offerUndo(run: () => unknown): () => boolean {
  const undo = { run };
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

type KeyPress = Pick<KeyboardEvent, "key" | "metaKey" | "ctrlKey" | "altKey" | "shiftKey">;

/** Whether a key press asks for an undo on the person's own keyboard. */
export function isUndoPress({ key, metaKey, ctrlKey, altKey, shiftKey }: KeyPress, mac = onMac): boolean {
  return key.toLowerCase() === "z" && metaKey === mac && ctrlKey === !mac && !altKey && !shiftKey;
}

/** Takes back the newest change when a key press asks for it and does not mean the text that the person writes. */
export function undoByKey(event: KeyboardEvent): void {
  if (event.defaultPrevented || !isUndoPress(event) || !hasUndo() || isTextEditing(event.target)) return;
  event.preventDefault();
  event.stopPropagation();
  undoNewest();
}
