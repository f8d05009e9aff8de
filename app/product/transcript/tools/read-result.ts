export type ReadResult = {
  content: string;
  /** That more of the file is there. */
  truncationNotice: string | null;
  /** Counted from 1. */
  startLine: number;
};

const trimmed = (text: string) => text.replace(/^\r?\n/, "").trimEnd();

/** What a call read, without the numbers before its lines. */
export function parseReadResult(text: string): ReadResult | null {
  // Within a line it is what the file says.
  const section = /^<content>([\s\S]*?)<\/content>/m.exec(text)?.[1];
  if (section !== undefined) {
    const startLine = Number(/^(\d+): /m.exec(section)?.[1] ?? 1);
    const content = trimmed(section.replace(/^\d+: /gm, ""));
    return content ? { content, truncationNotice: null, startLine } : null;
  }
  const body = trimmed(text);
  if (!body) return null;
  const [firstLine = ""] = body.split("\n", 1);
  const isNotice = /^\[.*\]\r?$/.test(firstLine) && /\bline|\bis empty|truncated/i.test(firstLine);
  const truncationNotice = isNotice ? firstLine.trim() : null;
  const numbered = isNotice ? body.slice(firstLine.length + 1) : body;
  const startLine = Number(truncationNotice?.match(/\d+/)?.[0] ?? /^\s*(\d+)\t/m.exec(numbered)?.[1] ?? 1);
  const content = numbered.replace(/^[^\S\n]*\d+\t/gm, "").trimEnd();
  return content || truncationNotice ? { content, truncationNotice, startLine } : null;
}
