import type { ParsedNode, SyntaxTree } from "@markmend/ast";
import { chunkStreamingMarkdown } from "./chunks.ts";
import { childrenOf, parseMarkdown } from "./syntax-tree.ts";

/** The lines that say where the references of a text lead, by the references' names. */
export type DefinitionLines = ReadonlyMap<string, string>;

/** A growing text is read in pieces of about this length, of which only the last one changes. */
const PIECE = 500;
const MOST_KNOWN = 200;
/** A reference, or the beginning of a definition, which refers to nothing. */
const REFERENCE = /^ {0,3}\[(?:\\.|[^[\]\\])+\]:|\[((?:\\.|[^[\]\\])+)\]/gm;

const nameOf = (label: string) => label.replace(/\s+/g, " ").trim().toUpperCase();

/** Finds the definitions of links, and which footnotes there are. */
export function definitionsIn(text: string): DefinitionLines {
  const found = new Map<string, string>();
  if (!text.includes("]:")) return found;
  const { chunks, tail } = chunkStreamingMarkdown(text, { minChunkChars: PIECE });
  for (const piece of [...chunks, tail]) {
    for (const [name, line] of piece.includes("]:") ? linesOf(piece) : []) {
      if (!found.has(name)) found.set(name, line);
    }
  }
  return found;
}

type Line = readonly [name: string, line: string];
const known = new Map<string, readonly Line[]>();

function linesOf(piece: string): readonly Line[] {
  const lines = known.get(piece) ?? linesWithin(parseMarkdown(piece));
  known.delete(piece);
  known.set(piece, lines);
  if (known.size > MOST_KNOWN) known.delete(known.keys().next().value!);
  return lines;
}

function linesWithin(node: ParsedNode | SyntaxTree): Line[] {
  if (node.type === "footnoteDefinition") {
    const label = `^${node.identifier}`;
    return [[nameOf(label), `[${label}]:`]];
  }
  if (node.type !== "definition") return childrenOf(node).flatMap(linesWithin);
  const { identifier, url, title } = node;
  const address = `<${escaped(url, /[\\<>]/g)}>`;
  const words = title ? ` "${escaped(title.replace(/\s+/g, " "), /[\\"]/g)}"` : "";
  return [[nameOf(identifier), `[${identifier}]: ${address}${words}`]];
}

const escaped = (text: string, signs: RegExp) => text.replaceAll("&", "&amp;").replace(signs, "\\$&");

/** A piece of a text that is read by itself, together with those definitions of the text to which it refers. */
export function withDefinitions(piece: string, definitions: DefinitionLines): string {
  if (definitions.size === 0) return piece;
  const names = new Set(Array.from(piece.matchAll(REFERENCE), ([, label]) => label && nameOf(label)));
  const wanted = [...names].flatMap((name) => (name && definitions.get(name)) || []);
  return wanted.length > 0 ? `${wanted.join("\n")}\n\n${piece}` : piece;
}
