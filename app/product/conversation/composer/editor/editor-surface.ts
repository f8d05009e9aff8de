import { useEventListener } from "@vueuse/core";
import { getCurrentInstance, h, nextTick, onScopeDispose, type Ref, render, watch } from "vue";
import { forgetWriting } from "../../../undo/undo-stack.ts";
import { attachmentMarker, markersIn, type PromptFile, splitAtMarkers, withoutMarkers } from "../input/prompt-files.ts";
import type { PromptInputContext } from "../input/prompt-input-context.ts";
import AttachmentToken from "./attachment-token.vue";
import { keepCaretVisible, placeCaretAtOffset, selectionOffsets, serializeEditorText } from "./editor-text.ts";

export type EditorSurface = ReturnType<typeof useEditorSurface>;

/** The clipboard's type for a text with the markers of its files. */
const COPIED = "application/x-tarn-prompt";
/** The files of the text that was copied last, for whichever editor it is pasted into. */
let copiedFiles: readonly PromptFile[] = [];

type Removal = { file: PromptFile; index: number; textBefore: string; caretBefore: number; textAfter: string };

/**
 * Keeps an editable element and the prompt's text the same, whichever of them changes. `front`: of several editors of
 * one prompt, this is the one that the person writes in.
 */
export function useEditorSurface(
  surface: Readonly<Ref<HTMLElement | null>>,
  prompt: PromptInputContext,
  front: () => boolean,
) {
  const { appContext } = getCurrentInstance()!;
  /** What the surface says. */
  let shown = "";
  /** Where the person wrote last. */
  let selection = { start: 0, end: 0 };
  /** Files whose chips the person has deleted, for the undo of the editor and of the browser. */
  const removals: Removal[] = [];
  const removed = new Map<string, { file: PromptFile; index: number }>();

  const place = () => (surface.value && selectionOffsets(surface.value)) ?? selection;

  function chipOf(file: PromptFile): Element {
    const host = document.createElement("span");
    const node = h(AttachmentToken, { file, files: prompt.files.value });
    node.appContext = appContext;
    render(node, host);
    const chip = host.firstElementChild!.cloneNode(true) as Element;
    render(null, host);
    return chip;
  }

  /** A text as the surface draws it. A marker of a file that is not there is left out. */
  function nodesOf(text: string): Node[] {
    return splitAtMarkers(text).flatMap((piece): Node[] => {
      if (typeof piece === "string") return [document.createTextNode(piece)];
      const file = prompt.files.value.find(({ id }) => id === piece.id);
      return file ? [chipOf(file)] : [];
    });
  }

  function draw(text: string, caret = text.length): void {
    const editor = surface.value;
    if (!editor) return;
    editor.replaceChildren(...nodesOf(text), ...(text.endsWith("\n") ? [lastLine()] : []));
    shown = text;
    selection = { start: caret, end: caret };
    if (document.activeElement !== editor) return;
    placeCaretAtOffset(editor, caret);
    keepCaretVisible(editor);
  }

  /** Takes over what the person or the browser did to the surface. */
  function read(): void {
    const text = serializeEditorText(surface.value!);
    const [before, after] = [markersIn(shown), markersIn(text)];
    const files = prompt.files.value;
    shown = text;
    prompt.setTextInput(text);
    for (const id of before) if (!after.has(id)) removeFile(id, files);
    const back = [...after].flatMap((id) => (files.some((file) => file.id === id) ? [] : (removed.get(id) ?? [])));
    for (const { file, index } of back.sort((one, other) => one.index - other.index)) prompt.restoreFile(file, index);
  }

  function removeFile(id: string, files = prompt.files.value): void {
    const index = files.findIndex((file) => file.id === id);
    if (index < 0) return;
    removed.set(id, { file: files[index]!, index });
    prompt.removeFile(id);
  }

  /** Changes text and surface together, outside of the browser's own undo. */
  function write(text: string, caret: number): void {
    draw(text, caret);
    prompt.setTextInput(text);
  }

  /** Writes at the caret. The browser can undo it while the person is in the editor. */
  async function insert(text: string): Promise<void> {
    const editor = surface.value!;
    const { start, end } = place();
    const before = prompt.textInput.value;
    const next = before.slice(0, start) + text + before.slice(end);
    if (selectionOffsets(editor) && insertAsTyped(editor, nodesOf(text)) && serializeEditorText(editor) === next) {
      // Browsers leave the caret before what can't be edited.
      const caret = start + text.length;
      selection = { start: caret, end: caret };
      placeCaretAtOffset(editor, caret);
      return;
    }
    write(next, Math.min(start, before.length) + text.length);
    const kept = markersIn(next);
    for (const id of markersIn(before)) if (!kept.has(id)) removeFile(id);
    await nextTick();
    editor.dispatchEvent(new InputEvent("input", { bubbles: true }));
  }

  /** Puts files into the sentence where the person writes it, with blanks around them. */
  function placeFiles(files: readonly PromptFile[]): void {
    if (files.length === 0) return;
    const { start, end } = place();
    const text = prompt.textInput.value;
    const before = /\S$/.test(text.slice(0, start)) ? " " : "";
    const after = /^\s/.test(text.slice(end)) ? "" : " ";
    void insert(before + files.map(({ id }) => attachmentMarker(id)).join(" ") + after);
  }

  /** Takes a chip out, and its file unless the text names it elsewhere as well. */
  function cut(id: string, textAfter: string, caret: number): void {
    const index = prompt.files.value.findIndex((file) => file.id === id);
    const textBefore = prompt.textInput.value;
    removals.push({ file: prompt.files.value[index]!, index, textBefore, caretBefore: place().start, textAfter });
    if (!markersIn(textAfter).has(id)) removeFile(id);
    write(textAfter, caret);
  }

  /** Files go along with the words around them, as far as this window reaches. */
  useEventListener(surface, ["copy", "cut"], (event) => {
    const range = getSelection()?.getRangeAt(0);
    const text = range ? serializeEditorText(range.cloneContents()) : "";
    const copied = markersIn(text);
    if (copied.size === 0 || !event.clipboardData) return;
    event.preventDefault();
    event.clipboardData.setData("text/plain", String(getSelection()));
    event.clipboardData.setData(COPIED, text);
    copiedFiles = prompt.files.value.filter(({ id }) => copied.has(id));
    if (event.type === "cut") document.execCommand("delete");
  });

  onScopeDispose(() => removed.clear());
  useEventListener(surface, "blur", () => {
    selection = place();
  });
  // Browsers begin at the start again, or, after a click on the edge of a chip, nowhere. Any other click still decides
  // for itself, since it comes after this.
  useEventListener(surface, "focus", () => {
    const now = selectionOffsets(surface.value!);
    if (!now) placeCaretAtOffset(surface.value!, prompt.textInput.value.length);
    else if (now.start !== selection.start || now.end !== selection.end)
      placeCaretAtOffset(surface.value!, selection.end);
  });
  watch(
    prompt.textInput,
    (text) => {
      if (text === shown) return;
      // What is sent leaves from the front, while the person may be writing on behind it.
      const caret = shown.endsWith(text) ? place().start - (shown.length - text.length) : text.length;
      draw(text, Math.max(0, caret));
      if (surface.value) forgetWriting(surface.value);
    },
    { flush: "sync" },
  );
  watch(
    [surface, prompt.files],
    ([editor, files], [drawnEditor]) => {
      if (!editor) return;
      const drawn = new Map(files.map((file) => [file, chipIn(editor, file.id)]));
      const placed = markersIn(prompt.textInput.value);
      const isMissing = files.some((file) => placed.has(file.id) && !drawn.get(file));
      if (editor !== drawnEditor) draw(prompt.textInput.value);
      else if (isMissing) draw(prompt.textInput.value, place().start);
      // The others may have another number now, or another content.
      else for (const [file, chip] of drawn) refresh(file, chip);
    },
    { flush: "post" },
  );
  // A file that the text says nothing of would go along unseen, and one that is gone would only seem to.
  watch(
    [surface, prompt.files, prompt.textInput],
    ([editor, files, text]) => {
      if (!editor || !front()) return;
      const placed = markersIn(text);
      const isGone = (id: string) => files.every((file) => file.id !== id);
      if ([...placed].some(isGone)) write(withoutMarkers(text, isGone), place().start);
      else placeFiles(files.filter(({ id }) => !placed.has(id)));
    },
    { flush: "post" },
  );

  function refresh(file: PromptFile, drawn: Element | null | undefined): void {
    const chip = chipOf(file);
    if (drawn && drawn.outerHTML !== chip.outerHTML) drawn.replaceWith(chip);
  }

  return {
    read,
    write,
    insert,
    /** Writes what was copied or cut in a prompt; false when the clipboard holds something else. */
    insertCopied(data: DataTransfer | null): boolean {
      const text = data?.getData(COPIED);
      if (!text) return false;
      const copied = markersIn(text);
      for (const file of copiedFiles) if (copied.has(file.id)) prompt.restoreFile(file);
      void insert(withoutMarkers(text, (id) => prompt.files.value.every((file) => file.id !== id)));
      return true;
    },
    placeFiles,

    /** Deletes a file wherever the text names it; the blanks around its first chip become one. */
    deleteChip(id: string): void {
      const text = prompt.textInput.value;
      const start = text.indexOf(attachmentMarker(id));
      if (start < 0) return prompt.removeFile(id);
      const end = start + attachmentMarker(id).length;
      const isGap = /(?:^|\s)$/.test(text.slice(0, start)) && text[end] === " ";
      const rest = withoutMarkers(text.slice(isGap ? end + 1 : end), (other) => other === id);
      cut(id, text.slice(0, start) + rest, start);
    },

    /** Deletes the chip before the caret, with the blanks between; false when there is none. */
    deleteChipBefore(caret: number): boolean {
      const text = prompt.textInput.value;
      const found = /\{\{attachment:([^}]+)\}\}[ \t]*$/.exec(text.slice(0, caret));
      if (!found || !prompt.files.value.some(({ id }) => id === found[1])) return false;
      cut(found[1]!, text.slice(0, found.index) + text.slice(caret), found.index);
      return true;
    },

    /** Brings the chip back that was deleted last, unless the text has changed since. */
    undoDeletion(): boolean {
      const last = removals.at(-1);
      if (last?.textAfter !== prompt.textInput.value) return false;
      const isThere = prompt.files.value.some(({ id }) => id === last.file.id);
      if (!isThere && !prompt.restoreFile(last.file, last.index)) return false;
      removals.pop();
      write(last.textBefore, last.caretBefore);
      return true;
    },
  };
}

const chipIn = (editor: HTMLElement, id: string) => editor.querySelector(`[data-attachment-id="${CSS.escape(id)}"]`);

/** Has the browser insert nodes at the caret as if they were typed, so that it can undo them. */
function insertAsTyped(editor: HTMLElement, nodes: readonly Node[]): boolean {
  const rest = document.createRange();
  const { endContainer, endOffset } = getSelection()!.getRangeAt(0);
  rest.selectNodeContents(editor);
  rest.setStart(endContainer, endOffset);
  const host = document.createElement("div");
  host.append(...nodes);
  // One that is there already makes room for what is inserted.
  const isLast = /^\n?$/.test(serializeEditorText(rest.cloneContents(), false));
  if (isLast && host.textContent.endsWith("\n")) host.append(lastLine());
  // Line breaks stay in the text: browsers take far too long to delete thousands of elements.
  return document.execCommand("insertHTML", false, host.innerHTML);
}

/** Without something behind it an empty last line would not show. */
const lastLine = () => document.createElement("br");

/** Writes a text in place of everything in the editor, in a way that the browser can undo; false when it can't. */
export function replaceEditorContent(editor: HTMLElement, text: string): boolean {
  if (document.activeElement !== editor) return false;
  if (text === "" && serializeEditorText(editor) === "") return true;
  getSelection()?.selectAllChildren(editor);
  if (text === "") document.execCommand("delete");
  else insertAsTyped(editor, [document.createTextNode(text)]);
  return serializeEditorText(editor) === text;
}
