const FENCE = /^[\s>]*(?:[-*+]\s+)?(`{3,}|~{3,})\s*([^`]*?)\s*$/;
/** Fences of which more is made than code. */
const DRAWN = /^(?:mermaid|likec4|c4|tarn-ui|tarn-findings|html)\b/i;
/** A picture that the window loads. */
const PICTURE = /!\[[^\]]*\]\(<?(?:data:|blob:|\/)/;
/** What may be a formula. It isn't worth a parser: for anything else the text waits in vain once. */
const FORMULA = /\$\$|\\\(|(?<![\w$\\])\$[^\s$][^$]*\$(?![\w$])/;

type StopsOptions = {
  /** Asks for what typesets formulas, and says whether it is still on its way. */
  awaitsTypesetter(): boolean;
};

/** Finds where a growing text stops: below what is drawn later than its source is there. Each line is read once. */
export function createTextStops({ awaitsTypesetter }: StopsOptions) {
  let read = 0;
  let run = "";
  let isDrawn = false;

  function isStop(line: string): boolean {
    const [, ticks = "", info = ""] = FENCE.exec(line) ?? [];
    if (!run) {
      if (ticks) [run, isDrawn] = [ticks, DRAWN.test(info)];
      return !ticks && PICTURE.test(line);
    }
    // Agents nest fences without more ticks: a drawing may stand in a block that shows markdown.
    if (ticks && info) [run, isDrawn] = [ticks, DRAWN.test(info)];
    if (!ticks.startsWith(run) || info) return false;
    run = "";
    return isDrawn;
  }

  return {
    /** The next place to stop at in a text that only grows, or null. */
    next(text: string): number | null {
      for (let end = text.indexOf("\n", read) + 1; end > 0; end = text.indexOf("\n", read) + 1) {
        const line = text.slice(read, end);
        if (!run && FORMULA.test(line) && awaitsTypesetter()) return read;
        read = end;
        if (isStop(line)) return end;
      }
      return null;
    },
    /** Goes on behind this text, which is to be seen already. */
    skip(text: string): void {
      [read, run, isDrawn] = [0, "", false];
      for (let end = text.indexOf("\n") + 1; end > 0; end = text.indexOf("\n", read) + 1) {
        isStop(text.slice(read, end));
        read = end;
      }
    },
  };
}
