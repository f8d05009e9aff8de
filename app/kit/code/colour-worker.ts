import type { GrammarState, HighlighterCore, ThemedToken } from "shiki/core";
import type { ColouredLine, ColourReply, ColourRequest } from "./colours.ts";
import { kindOfColour, loadLanguage, THEME } from "./highlighter.ts";
import type { Language } from "./languages.ts";

// Colours texts beside the page, which goes on scrolling and takes what is typed meanwhile.

const LONGEST_LINE = 2_000;

/** Reads a text that grows. What was read before is not read again. */
class LineReader {
  readonly #highlighter: HighlighterCore;
  readonly #language: Language;
  /** What was read up to its last line break. */
  #text = "";
  #lines = 0;
  #state: GrammarState | undefined;

  constructor(highlighter: HighlighterCore, language: Language) {
    this.#highlighter = highlighter;
    this.#language = language;
  }

  /** The lines that are new, from the last one that may have been unfinished. */
  read(text: string): { from: number; lines: ColouredLine[] } {
    if (!text.startsWith(this.#text)) {
      this.#text = "";
      this.#lines = 0;
      this.#state = undefined;
    }
    const from = this.#lines;
    const lines: ColouredLine[] = [];
    const whole = text.slice(this.#text.length, text.lastIndexOf("\n") + 1);
    if (whole) {
      const tokens = this.#tokens(whole.slice(0, -1));
      lines.push(...tokens.map(toLine));
      this.#lines += tokens.length;
      this.#state = this.#highlighter.getLastGrammarState(tokens);
      this.#text += whole;
    }
    lines.push(...this.#tokens(text.slice(this.#text.length)).map(toLine));
    return { from, lines };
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
function toLine(tokens: readonly ThemedToken[]): ColouredLine {
  const line: [length: number, kind: ColouredLine[number][1]][] = [];
  for (const { content, color } of tokens) {
    const kind = kindOfColour(color);
    const last = line.at(-1);
    if (last?.[1] === kind && last) last[0] += content.length;
    else line.push([content.length, kind]);
  }
  return line;
}

const readers = new Map<number, Promise<LineReader>>();

self.onmessage = async ({ data }: MessageEvent<ColourRequest>) => {
  if (data.type === "end") return void readers.delete(data.reader);
  const { id, reader, text, language } = data;
  const reply = (found: Pick<ColourReply, "from" | "lines">) =>
    self.postMessage({ id, ...found } satisfies ColourReply);
  try {
    const lines =
      readers.get(reader) ?? loadLanguage(language).then((highlighter) => new LineReader(highlighter, language));
    readers.set(reader, lines);
    reply((await lines).read(text));
  } catch (error) {
    console.warn("A text stays without colours", error);
    reply({ from: 0, lines: null });
  }
};
