/** The lines that say where the references of a text lead, by the references' names. */
export type DefinitionLines = ReadonlyMap<string, string>;

/** Also one in a list or a quote, but no code in a line. */
const FENCE = /^[ \t>]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)*(`{3,}(?=[^`]*$)|~{3,})(.*)$/;
const FOOTNOTE = /^ {0,3}(\[\^[^\s[\]\\]+\]):/;
const LINK =
  /^ {0,3}(\[(?!\^|\s*\])[^[\]\\]+\]):[ \t]*(?:<([^<>\\]*)>|([^\s<>\\]+))([ \t]+(?:"[^"\\]*"|'[^'\\]*'|\([^()\\]*\)))?\s*$/;
/** What does not go on with the next line. */
const APART = /^\s*(?:#{1,6}\s.*|-{3,}\s*)?$/;
/** A reference, or the beginning of a definition, which refers to nothing. */
const REFERENCE = /^ {0,3}\[[^[\]]+\]:|\[[^[\]]+\]/gm;

const nameOf = (reference: string) => reference.toLowerCase().replace(/\s+/g, " ");

/** Finds the definitions of links, and which footnotes there are. */
export function definitionsIn(text: string): DefinitionLines {
  const found = new Map<string, string>();
  if (!text.includes("]:")) return found;
  let fence = "";
  let isApart = true;
  for (const line of text.split("\n")) {
    const [, run = "", info = ""] = FENCE.exec(line) ?? [];
    if (fence || run) {
      if (!fence) fence = run;
      else if (run.startsWith(fence) && !info.trim()) fence = "";
      isApart = true;
      continue;
    }
    const definition = definitionOf(line, isApart);
    if (definition && !found.has(definition.name)) found.set(definition.name, definition.line);
    isApart = definition !== null || APART.test(line);
  }
  return found;
}

/** A footnote may follow a paragraph at once, the address of a link may not. */
function definitionOf(line: string, isApart: boolean): { name: string; line: string } | null {
  const footnote = FOOTNOTE.exec(line)?.[1];
  if (footnote) return { name: nameOf(footnote), line: `${footnote}:` };
  const [, link, bracketed, address = bracketed, title = ""] = (isApart && LINK.exec(line)) || [];
  return link ? { name: nameOf(link), line: `${link}: <${address}>${title}` } : null;
}

/** A piece of a text that is read by itself, together with those definitions of the text to which it refers. */
export function withDefinitions(piece: string, definitions: DefinitionLines): string {
  if (definitions.size === 0) return piece;
  const names = new Set(piece.match(REFERENCE)?.map(nameOf));
  const wanted = [...names].flatMap((name) => definitions.get(name) ?? []);
  return wanted.length > 0 ? `${wanted.join("\n")}\n\n${piece}` : piece;
}
