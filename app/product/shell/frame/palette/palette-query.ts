export type PaletteScope = "thread" | "action" | "page";

/** What the person types: words to look for, among one kind of row when they begin with its name and a colon. */
export type PaletteQuery = { scope: PaletteScope | null; term: string };

export function parsePaletteQuery(text: string): PaletteQuery {
  const [, scope, term = text] = /^(thread|action|page):(.*)$/is.exec(text) ?? [];
  return { scope: scope ? (scope.toLowerCase() as PaletteScope) : null, term: term.trim() };
}

/** The same words among another kind of row, or among all with null. */
export function withScope(text: string, scope: PaletteScope | null): string {
  const { term } = parsePaletteQuery(text);
  return scope ? `${scope}: ${term}` : term;
}

/** A row with the text that queries are matched against. */
export type Searchable<Row> = { row: Row; text: string };

/** The rows that hold every word of the term, those whose label names it best first. */
export function findRows<Row extends { label: string }>(
  rows: readonly Searchable<Row>[],
  term: string,
): { row: Row; rank: number }[] {
  const wanted = term.toLowerCase();
  const words = wanted.split(/\s+/).filter(Boolean);
  return rows
    .filter(({ text }) => words.every((word) => text.includes(word)))
    .map(({ row }) => ({ row, rank: wanted ? labelRank(row.label.toLowerCase(), wanted, words) : 0 }))
    .sort((one, other) => other.rank - one.rank);
}

function labelRank(label: string, term: string, words: readonly string[]): number {
  if (label === term) return 4;
  if (label.startsWith(term)) return 3;
  if (` ${label}`.includes(` ${term}`)) return 2;
  return words.every((word) => label.includes(word)) ? 1 : 0;
}
