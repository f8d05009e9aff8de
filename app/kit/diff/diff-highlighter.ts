import type { CodeLine } from "../code/code-lines.ts";
import type { TokenKind } from "../code/highlighter.ts";
import type { Language } from "../code/languages.ts";

export type HighlightRequest = { id: number; text: string; language: Language };
export type HighlightReply = {
  id: number;
  /** The lengths and kinds of each line's tokens; null when the text could not be read. */
  lines: readonly (readonly (readonly [length: number, kind: TokenKind | undefined])[])[] | null;
};

/** Gives texts the colours of their language without holding up the page. */
function createDiffHighlighter() {
  let worker: Worker | undefined;
  let lastId = 0;
  const waiting = new Map<number, (reply: HighlightReply) => void>();

  function start(): Worker {
    const started = new Worker(new URL("./highlight-worker.ts", import.meta.url), { type: "module" });
    started.onmessage = ({ data }: MessageEvent<HighlightReply>) => {
      waiting.get(data.id)?.(data);
      waiting.delete(data.id);
    };
    return started;
  }

  return {
    /** Longer files stay plain. */
    maxLineToIgnoreSyntax: 2_000,

    async colour(lines: readonly string[], language: Language): Promise<readonly CodeLine[] | undefined> {
      if (lines.length === 0 || lines.length > this.maxLineToIgnoreSyntax) return undefined;
      worker ??= start();
      const id = ++lastId;
      const reply = await new Promise<HighlightReply>((resolve) => {
        waiting.set(id, resolve);
        worker!.postMessage({ id, text: lines.join("\n"), language } satisfies HighlightRequest);
      });
      return reply.lines?.map((tokens, index) => toLine(lines[index]!, tokens));
    },
  };
}

/** The one of the window: it holds the grammars of all languages that were met. */
export const diffHighlighter = createDiffHighlighter();

function toLine(text: string, tokens: readonly (readonly [number, TokenKind | undefined])[]): CodeLine {
  let at = 0;
  return tokens.map(([length, kind]) => {
    const start = at;
    at += length;
    return { text: text.slice(start, at), kind };
  });
}
