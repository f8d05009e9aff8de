import { type CodeLine, openColours } from "../code/colours.ts";
import type { Language } from "../code/languages.ts";

export const diffHighlighter = {
  /** Longer files stay plain. */
  maxLineToIgnoreSyntax: 2_000,

  /** The lines in the colours of their language, without holding up the page. Lines that are not known stay out. */
  async colour(lines: readonly string[], language: Language): Promise<readonly CodeLine[] | undefined> {
    const numbers: number[] = [];
    lines.forEach((_, number) => {
      numbers.push(number);
    });
    if (numbers.length === 0 || numbers.length > this.maxLineToIgnoreSyntax) return undefined;
    const colours = openColours(language);
    const coloured = await colours.read(numbers.map((number) => lines[number]).join("\n"));
    colours.end();
    if (!coloured) return undefined;
    const result: CodeLine[] = [];
    for (const [index, number] of numbers.entries()) result[number] = coloured[index]!;
    return result;
  },
};
