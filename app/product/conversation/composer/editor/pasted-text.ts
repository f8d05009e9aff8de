/** Beyond either a pasted text is something to refer to, not something that the person goes on writing in. */
const MAX_CHARS = 8_000;
const MAX_LINES = 150;

/** A text from the clipboard with the line breaks of this editor. */
export const normalizePastedText = (text: string): string => text.replace(/\r\n?/g, "\n").replaceAll("\0", "");

export function isLargePaste(text: string): boolean {
  return text.length > MAX_CHARS || text.split("\n", MAX_LINES + 1).length > MAX_LINES;
}

/** A large text as a file, named after what it most likely holds. */
export function pastedTextFile(text: string): File {
  if (!looksTabular(text)) return new File([text], "pasted-text.txt", { type: "text/plain" });
  return text.split("\n", 1)[0]!.includes("\t")
    ? new File([text], "pasted-table.tsv", { type: "text/tab-separated-values" })
    : new File([text], "pasted-table.csv", { type: "text/csv" });
}

/** Whether the first two records of a text have the same number of fields, and more than one. */
export function looksTabular(text: string): boolean {
  return [",", ";", "\t"].some((separator) => {
    const [first, second] = firstRecords(text, separator);
    return first !== undefined && first > 1 && first === second;
  });
}

/** The number of fields in each of the first two records. A quoted field may hold separators and line breaks. */
function firstRecords(text: string, separator: string): number[] {
  const counts: number[] = [];
  let fields = 1;
  let isEmpty = true;
  let quoted = false;
  for (let at = 0; at < text.length && counts.length < 2; at++) {
    const character = text[at]!;
    if (character === '"') {
      if (quoted && text[at + 1] === '"') at++;
      else quoted = !quoted;
      isEmpty = false;
    } else if (!quoted && (character === "\n" || character === "\r")) {
      if (!isEmpty) counts.push(fields);
      fields = 1;
      isEmpty = true;
    } else {
      if (!quoted && character === separator) fields++;
      isEmpty = false;
    }
  }
  if (counts.length < 2 && !isEmpty && !quoted) counts.push(fields);
  return counts;
}
