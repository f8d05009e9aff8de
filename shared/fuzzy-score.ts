/** A match that is spelled without a gap outranks every scattered one. */
const CONTIGUOUS = 1_000;

/**
 * How well a query names something that has these texts, higher being better; null when none of them matches. Only
 * letters a to z and digits count, in any case, so a query without them matches everything with 0.
 */
export function fuzzyScore(query: string, fields: string | readonly string[]): number | null {
  const needle = compact(query);
  if (needle === "") return 0;
  let best: number | null = null;
  for (const field of typeof fields === "string" ? [fields] : fields) {
    const score = scoreField(needle, field);
    if (score !== null && (best === null || score > best)) best = score;
  }
  return best;
}

function compact(text: string): string {
  return text.toLowerCase().replace(/[^a-z0-9]+/g, "");
}

/** The score of one text for a needle of lower-case letters and digits. */
export function scoreField(needle: string, field: string): number | null {
  const text = compact(field);
  if (!holdsInOrder(text, needle)) return null;
  const startsWord = wordStarts(field.toLowerCase());

  let best: number | null = null;
  for (let at = text.indexOf(needle); at !== -1; at = text.indexOf(needle, at + 1)) {
    const score = CONTIGUOUS + (startsWord[at] ? 100 : 0) + (at === 0 ? 50 : 0) - Math.min(at, 49);
    best = Math.max(best ?? 0, score);
  }
  return best ?? scoreScattered(needle, text, startsWord);
}

function holdsInOrder(text: string, needle: string): boolean {
  let at = -1;
  for (const character of needle) {
    at = text.indexOf(character, at + 1);
    if (at === -1) return false;
  }
  return true;
}

/** For each character that counts, whether a word starts with it; a number is a word of its own. */
function wordStarts(text: string): boolean[] {
  const starts: boolean[] = [];
  let before = "";
  for (const character of text) {
    const counts = /[a-z0-9]/.test(character);
    if (counts) starts.push(before === "" || /\d/.test(before) !== /\d/.test(character));
    before = counts ? character : "";
  }
  return starts;
}

/** Every character must start a word or follow the one before it: "g5m" finds "gpt-5-mini". */
function scoreScattered(needle: string, text: string, startsWord: readonly boolean[]): number | null {
  // By position, the best total of a way that ends there; null where none does.
  let totals: (number | null)[] = [];
  for (const [index, character] of [...needle].entries()) {
    let bestBefore: number | null = index === 0 ? 0 : null;
    const next: (number | null)[] = [];
    for (let at = 0; at < text.length; at++) {
      const previous = totals[at - 1] ?? null;
      if (previous !== null) bestBefore = Math.max(bestBefore ?? 0, previous);
      next[at] = null;
      if (text[at] !== character) continue;
      const wordStart = startsWord[at] ? 3 : 0;
      if (wordStart && bestBefore !== null) next[at] = bestBefore + 1 + wordStart;
      if (previous !== null) next[at] = Math.max(next[at] ?? 0, previous + 1 + 4 + wordStart);
    }
    totals = next;
  }
  const found = totals.filter((total) => total !== null);
  return found.length === 0 ? null : Math.min(CONTIGUOUS - 1, Math.max(...found));
}
