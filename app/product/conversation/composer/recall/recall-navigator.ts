/** An earlier prompt, as the composer can show it again. */
export type RecallEntry = { id: string; text: string };

export type RecallKey = Pick<KeyboardEvent, "key" | "altKey" | "ctrlKey" | "metaKey" | "shiftKey"> & {
  composing: boolean;
  /** Something else has used the key already. */
  handled: boolean;
  menuOpen: boolean;
  attachmentCount: number;
  text: string;
  selection: { start: number; end: number };
  /** Whether the caret is on the first and on the last line as they are drawn, where that is known. */
  visualLine: { first?: boolean; last?: boolean };
};

export type RecallAnswer = { text: string; caret: number };

export type RecallNavigator = ReturnType<typeof createRecallNavigator>;

/** Walks through earlier prompts with the arrows, as a shell does. `entries` are newest first. */
export function createRecallNavigator(entries: () => readonly RecallEntry[]) {
  let shown: (RecallEntry & { index: number }) | null = null;
  /** What stood in the composer before. */
  let stash = "";
  let written: string | null = null;

  function reset(): void {
    shown = null;
    stash = "";
    written = null;
  }

  function show(index: number, caretOf: (text: string) => number): RecallAnswer | null {
    const entry = entries()[index];
    if (!entry) return null;
    shown = { ...entry, index };
    written = entry.text;
    return { text: entry.text, caret: caretOf(entry.text) };
  }

  function goBack(): RecallAnswer {
    const text = stash;
    shown = null;
    written = text;
    stash = "";
    return { text, caret: text.length };
  }

  /** Prompts come and go while one is shown. */
  function position({ id, text, index }: RecallEntry & { index: number }): number {
    const all = entries();
    const byId = all.findIndex((entry) => entry.id === id);
    if (byId >= 0) return byId;
    const byText = all.findIndex((entry) => entry.text === text);
    return byText >= 0 ? byText : Math.min(index, all.length - 1);
  }

  return {
    get entries(): readonly RecallEntry[] {
      return entries();
    },

    /** What the composer is to hold after this key; null when the key is not for this. */
    keydown(press: RecallKey): RecallAnswer | null {
      const { key, text, selection, visualLine } = press;
      if (!["ArrowUp", "ArrowDown", "Escape"].includes(key)) return null;
      if (press.altKey || press.ctrlKey || press.metaKey || press.shiftKey) return null;
      if (press.composing || press.handled || press.menuOpen || press.attachmentCount > 0) return null;
      if (written !== null && text !== written) reset();
      const active = shown && text === written ? shown : null;

      if (key === "Escape") return active && goBack();
      if (selection.start !== selection.end) return null;
      if (key === "ArrowUp") {
        if (text.slice(0, selection.start).includes("\n") || visualLine.first === false) return null;
        if (active) return show(position(active) + 1, atEnd);
        if (text.trim() !== "" || entries().length === 0) return null;
        stash = text;
        return show(0, atEnd);
      }
      if (!active || text.slice(selection.end).includes("\n") || visualLine.last === false) return null;
      const newer = position(active) - 1;
      return newer < 0 ? goBack() : show(newer, endOfFirstLine);
    },

    /** What the editor really holds after an answer. */
    confirmWrite(text: string): void {
      written = text;
    },
    /** The composer holds another text now. */
    noteText(text: string): void {
      if (written !== null && text !== written) reset();
    },
    /** Whether the text came from here, and not from the person's own hand. */
    ownsText: (text: string): boolean => written !== null && text === written,
  };
}

const atEnd = (text: string) => text.length;

/** So that further presses first go through the lines of the prompt. */
function endOfFirstLine(text: string): number {
  const end = text.indexOf("\n");
  return end < 0 ? text.length : end;
}
