import type { PromptInputContext } from "../input/prompt-input-context.ts";
import type { RecallNavigator } from "../recall/recall-navigator.ts";
import { type EditorSurface, replaceEditorContent } from "./editor-surface.ts";
import { caretVisualLine, placeCaretAtOffset, selectionOffsets } from "./editor-text.ts";

/** The key code under which some input methods report what belongs to a composition. */
const IN_COMPOSITION = 229;
export const isComposing = ({ isComposing, keyCode }: KeyboardEvent): boolean =>
  isComposing || keyCode === IN_COMPOSITION;

/** Tells the lists of an editor which text came back into it: they would take the next arrow. */
export const RECALLED = "prompt-recalled";

/** Lets the arrows bring earlier prompts into the editor; answers whether the key was one for that. */
export function recallOnKey(
  event: KeyboardEvent,
  editor: HTMLElement,
  { recall, prompt, surface }: { recall: RecallNavigator; prompt: PromptInputContext; surface: EditorSurface },
): boolean {
  const { key, altKey, ctrlKey, metaKey, shiftKey, defaultPrevented } = event;
  if (key !== "Escape" && !key.startsWith("Arrow")) return false;
  const text = prompt.textInput.value;
  const answer = recall.keydown({
    key,
    altKey,
    ctrlKey,
    metaKey,
    shiftKey,
    text,
    composing: isComposing(event),
    handled: defaultPrevented,
    menuOpen: editor.hasAttribute("aria-controls"),
    attachmentCount: prompt.files.value.length,
    selection: selectionOffsets(editor) ?? { start: text.length, end: text.length },
    visualLine: caretVisualLine(editor),
  });
  if (!answer) return false;
  event.preventDefault();
  event.stopPropagation();
  if (!replaceEditorContent(editor, answer.text)) surface.write(answer.text, answer.caret);
  recall.confirmWrite(prompt.textInput.value);
  placeCaretAtOffset(editor, Math.min(answer.caret, prompt.textInput.value.length));
  editor.dispatchEvent(new CustomEvent(RECALLED, { detail: prompt.textInput.value }));
  return true;
}
