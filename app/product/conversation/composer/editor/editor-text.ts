import { attachmentMarker } from "../input/prompt-files.ts";

// Where a prompt is written, and what it says: chips stand for markers, and every offset counts in the text.

/** Marks a chip with the id of its file. */
const CHIP = "[data-attachment-id]";
const isChip = (node: Node): node is HTMLElement => node instanceof HTMLElement && node.matches(CHIP);
const markerOf = (chip: HTMLElement) => attachmentMarker(chip.dataset["attachmentId"]!);

/** The text of an editor or of a part of it. The line break that browsers put behind the last line is none. */
export function serializeEditorText(root: Node, trimFinalNewline = true): string {
  let text = "";
  const breakLine = () => {
    if (text !== "" && !text.endsWith("\n")) text += "\n";
  };
  const visit = (node: Node): void => {
    if (isChip(node)) text += markerOf(node);
    else if (node instanceof Text) text += node.data;
    else if (node instanceof HTMLBRElement) text += "\n";
    else if (node instanceof HTMLDivElement || node instanceof HTMLParagraphElement) {
      breakLine();
      node.childNodes.forEach(visit);
      if (!text.endsWith("\n")) text += "\n";
    } else node.childNodes.forEach(visit);
  };
  root.childNodes.forEach(visit);
  return trimFinalNewline && text.endsWith("\n") ? text.slice(0, -1) : text;
}

/** The selection's place in the editor's text; null when it is elsewhere. */
export function selectionOffsets(editor: HTMLElement): { start: number; end: number } | null {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null;
  if (!range || !editor.contains(range.commonAncestorContainer)) return null;
  const before = (node: Node, offset: number) => {
    const part = document.createRange();
    part.setStart(editor, 0);
    part.setEnd(node, offset);
    // A line that is a block of its own ends in the copy, although the text goes on.
    const block = (node instanceof Element ? node : node.parentElement)?.closest("div, p");
    return serializeEditorText(part.cloneContents(), block !== editor).length;
  };
  const start = before(range.startContainer, range.startOffset);
  return { start, end: range.collapsed ? start : before(range.endContainer, range.endOffset) };
}

/** Where the caret is in the text. */
export function caretTextOffset(editor: HTMLElement | HTMLTextAreaElement, fallback: number): number {
  if (editor instanceof HTMLTextAreaElement) return editor.selectionStart;
  return selectionOffsets(editor)?.start ?? fallback;
}

/** Puts the caret at a place in the text, or at its end when the text is shorter. */
export function placeCaretAtOffset(editor: HTMLElement | HTMLTextAreaElement, offset: number): void {
  if (editor instanceof HTMLTextAreaElement) {
    editor.setSelectionRange(offset, offset);
    return;
  }
  const range = document.createRange();
  const walker = document.createTreeWalker(editor, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) => {
    if (isChip(node) || node instanceof Text || node instanceof HTMLBRElement) return NodeFilter.FILTER_ACCEPT;
    return NodeFilter.FILTER_SKIP;
  });
  let rest = offset;
  range.selectNodeContents(editor);
  range.collapse(false);
  for (let node = walker.nextNode(); node; node = isChip(node) ? afterChip(walker, node) : walker.nextNode()) {
    const length = node instanceof Text ? node.length : isChip(node) ? markerOf(node).length : 1;
    if (length < rest) {
      rest -= length;
      continue;
    }
    if (node instanceof Text) range.setStart(node, rest);
    else if (rest === 0) range.setStartBefore(node);
    else range.setStartAfter(node);
    range.collapse(true);
    break;
  }
  const selection = getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
}

/** The inside of a chip is not part of the text. */
function afterChip(walker: TreeWalker, chip: Node): Node | null {
  let next = walker.nextNode();
  while (next && chip.contains(next)) next = walker.nextNode();
  return next;
}

const EMBEDDED = `${CHIP}, img, video, audio, canvas, svg, iframe, object, embed`;

/** Whether nothing but blanks follows the caret. */
export function caretAtContentEnd(editor: HTMLElement): boolean {
  const selection = getSelection();
  if (!selection?.isCollapsed || !selection.anchorNode || !editor.contains(selection.anchorNode)) return false;
  const rest = document.createRange();
  rest.selectNodeContents(editor);
  rest.setStart(selection.anchorNode, selection.anchorOffset);
  const content = rest.cloneContents();
  return (content.textContent ?? "").trim() === "" && content.querySelector(EMBEDDED) === null;
}

/** The caret's own box; an empty line has none. */
export function caretBox(editor: HTMLElement): DOMRect | null {
  const selection = getSelection();
  if (!selection?.rangeCount || !selection.anchorNode || !editor.contains(selection.anchorNode)) return null;
  const box = selection.getRangeAt(0).getClientRects()[0];
  return box && box.height > 0 ? box : null;
}

/** Whether the caret stands on the first or the last line as they are drawn; empty when that can't be told. */
export function caretVisualLine(editor: HTMLElement): { first?: boolean; last?: boolean } {
  const caret = caretBox(editor);
  const content = document.createRange();
  content.selectNodeContents(editor);
  const all = content.getBoundingClientRect();
  if (!caret || all.height === 0) return {};
  const half = caret.height / 2;
  return { first: caret.top < all.top + half, last: caret.bottom > all.bottom - half };
}

const LINE_HEIGHT = 24;

/** Scrolls the editor so that the person sees where they write. */
export function keepCaretVisible(editor: HTMLElement): void {
  const caret = caretBox(editor);
  if (!caret) {
    if (caretAtContentEnd(editor)) editor.scrollTop = editor.scrollHeight;
    return;
  }
  const line = Number.parseFloat(getComputedStyle(editor).lineHeight) || LINE_HEIGHT;
  const view = editor.getBoundingClientRect();
  const margin = Math.max(0, (line - caret.height) / 2);
  const above = view.top - (caret.top - margin);
  const below = caret.bottom + margin - view.bottom;
  if (above > 0) editor.scrollTop -= above;
  else if (below > 0) editor.scrollTop += below;
}
