import type { TokenKind } from "./highlighter.ts";
import type { Language } from "./languages.ts";

export type CodeToken = { readonly text: string; readonly kind?: TokenKind | undefined };
export type CodeLine = readonly CodeToken[];

/** The lengths and kinds of a line's tokens. */
export type ColouredLine = readonly (readonly [length: number, kind: TokenKind | undefined])[];
export type ColourRequest =
  { type: "read"; id: number; reader: number; text: string; language: Language } | { type: "end"; reader: number };
export type ColourReply = {
  id: number;
  /** The first of the lines within the text: those before it are as they were told. */
  from: number;
  /** Null when the text could not be read. */
  lines: readonly ColouredLine[] | null;
};

let worker: Worker | undefined;
let lastId = 0;
const waiting = new Map<number, (reply: ColourReply) => void>();

function startWorker(): Worker {
  const started = new Worker(new URL("./colour-worker.ts", import.meta.url), { type: "module" });
  started.onmessage = ({ data }: MessageEvent<ColourReply>) => {
    waiting.get(data.id)?.(data);
    waiting.delete(data.id);
  };
  // It tells its own errors: this one means that it did not start.
  started.onerror = () => {
    for (const [id, reply] of waiting) reply({ id, from: 0, lines: null });
    waiting.clear();
  };
  return started;
}

/** Gives one text in one language its colours, also as it grows. The page does not wait for it. */
export function openColours(language: Language) {
  const reader = ++lastId;
  let coloured: readonly CodeLine[] = [];
  return {
    /** The lines of the text, or null when it could not be read. One text is read at a time. */
    async read(text: string): Promise<readonly CodeLine[] | null> {
      worker ??= startWorker();
      const id = ++lastId;
      const reply = Promise.withResolvers<ColourReply>();
      waiting.set(id, reply.resolve);
      worker.postMessage({ type: "read", id, reader, text, language } satisfies ColourRequest);
      const { from, lines } = await reply.promise;
      if (!lines) return null;
      const texts = text.split("\n");
      coloured = [...coloured.slice(0, from), ...lines.map((tokens, index) => toLine(texts[from + index]!, tokens))];
      return coloured;
    },
    end: (): void => worker?.postMessage({ type: "end", reader } satisfies ColourRequest),
  };
}

function toLine(text: string, tokens: ColouredLine): CodeLine {
  let at = 0;
  return tokens.map(([length, kind]) => {
    const start = at;
    at += length;
    return { text: text.slice(start, at), kind };
  });
}
