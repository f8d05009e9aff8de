import type { GrammarState, HighlighterCore, ThemedToken } from "shiki/core";
import { type MaybeRefOrGetter, onScopeDispose, type Ref, shallowRef, toValue, watch } from "vue";
import { kindOfColour, loadLanguage, THEME, type TokenKind } from "./highlighter.ts";
import type { Language } from "./languages.ts";

export type CodeToken = { readonly text: string; readonly kind?: TokenKind | undefined };
export type CodeLine = readonly CodeToken[];

/** Longer texts stay plain: nobody reads so much code by its colours. */
const MOST_CHARACTERS = 200_000;
const LONGEST_LINE = 2_000;

const plain = (text: string): CodeLine => (text ? [{ text }] : []);

/**
 * The lines of a text in its language. They are there at once and gain their colours when the language is loaded. Of a
 * text that grows only what is new is read.
 */
export function useCodeLines(
  code: MaybeRefOrGetter<string>,
  language: MaybeRefOrGetter<Language | undefined>,
): Readonly<Ref<readonly CodeLine[]>> {
  const lines = shallowRef<readonly CodeLine[]>([]);
  let reader: LineReader | undefined;
  let plainLines: CodeLine[] = [];
  let plainText = "";
  let turn = 0;
  onScopeDispose(() => turn++);

  function drawPlain(text: string): void {
    const kept = text.startsWith(plainText) && plainLines.length > 0 ? plainLines.slice(0, -1) : [];
    const from = kept.length > 0 ? plainText.lastIndexOf("\n") + 1 : 0;
    plainLines = [...kept, ...text.slice(from).split("\n").map(plain)];
    plainText = text;
    lines.value = plainLines;
  }

  watch(
    () => toValue(language),
    async (name) => {
      const mine = ++turn;
      reader = undefined;
      drawPlain(toValue(code));
      if (!name) return;
      const highlighter = await loadLanguage(name);
      await idle();
      if (mine !== turn) return;
      reader = new LineReader(highlighter, name);
      draw(toValue(code));
    },
    { immediate: true },
  );
  function draw(text: string): void {
    if (reader && text.length <= MOST_CHARACTERS) lines.value = reader.read(text);
    else drawPlain(text);
  }
  watch(() => toValue(code), draw);
  return lines;
}

/** Colours wait until the page has time: a thread that opens has many texts. */
const idle = () => new Promise<void>((resolve) => requestIdleCallback(() => resolve(), { timeout: 500 }));

class LineReader {
  readonly #highlighter: HighlighterCore;
  readonly #language: Language;
  /** What was read up to its last line break. */
  #text = "";
  #lines: CodeLine[] = [];
  #state: GrammarState | undefined;

  constructor(highlighter: HighlighterCore, language: Language) {
    this.#highlighter = highlighter;
    this.#language = language;
  }

  read(text: string): readonly CodeLine[] {
    if (!text.startsWith(this.#text)) {
      this.#text = "";
      this.#lines = [];
      this.#state = undefined;
    }
    const whole = text.slice(this.#text.length, text.lastIndexOf("\n") + 1);
    if (whole) {
      const tokens = this.#tokens(whole.slice(0, -1));
      this.#lines = [...this.#lines, ...tokens.map(toLine)];
      this.#state = this.#highlighter.getLastGrammarState(tokens);
      this.#text += whole;
    }
    const rest = text.slice(this.#text.length);
    return [...this.#lines, ...this.#tokens(rest).map(toLine)];
  }

  #tokens(text: string): ThemedToken[][] {
    return this.#highlighter.codeToTokensBase(text, {
      lang: this.#language,
      theme: THEME,
      tokenizeMaxLineLength: LONGEST_LINE,
      // A line that a busy machine gives up on would colour all lines after it.
      tokenizeTimeLimit: 0,
      ...(this.#state && { grammarState: this.#state }),
    });
  }
}

/** Neighbours of one kind are one token. */
function toLine(tokens: readonly ThemedToken[]): CodeLine {
  const line: { text: string; kind: TokenKind | undefined }[] = [];
  for (const { content, color } of tokens) {
    const kind = kindOfColour(color);
    const last = line.at(-1);
    if (last?.kind === kind && last) last.text += content;
    else line.push({ text: content, kind });
  }
  return line;
}
