import { kindOfColour, loadLanguage, THEME } from "../code/highlighter.ts";
import type { HighlightReply, HighlightRequest } from "./diff-highlighter.ts";

const LONGEST_LINE = 2_000;

/** Colours whole texts beside the page, which goes on scrolling meanwhile. */
self.onmessage = async ({ data }: MessageEvent<HighlightRequest>) => {
  const reply = (lines: HighlightReply["lines"]) => self.postMessage({ id: data.id, lines } satisfies HighlightReply);
  try {
    const highlighter = await loadLanguage(data.language);
    const lines = highlighter.codeToTokensBase(data.text, {
      lang: data.language,
      theme: THEME,
      tokenizeMaxLineLength: LONGEST_LINE,
      // On a busy machine the first line takes long, and half of it would have no colours.
      tokenizeTimeLimit: 0,
    });
    reply(lines.map((line) => line.map(({ content, color }) => [content.length, kindOfColour(color)])));
  } catch (error) {
    console.warn("A text stays without colours", error);
    reply(null);
  }
};
