import {
  type Document,
  type ErrorCode,
  isAlias,
  isMap,
  isScalar,
  isSeq,
  LineCounter,
  type Node,
  parseDocument,
  type YAMLMap,
} from "yaml";
import { AppsYamlError } from "./apps-yaml-error.ts";

/** Keys are as written, in the order of the file. */
export type YamlMapping = Map<string, YamlValue>;
/** Whole numbers are big integers, so that an id of many digits keeps them all. */
export type YamlValue = string | number | bigint | boolean | null | YamlValue[] | YamlMapping;

const numberTexts = new WeakMap<YamlMapping, Map<string, string>>();

/** The value under the key, a number as it stands in the file: `3.10` may be a version, and `1234567e8` a commit. */
export function writtenText(mapping: YamlMapping, key: string): string {
  return numberTexts.get(mapping)?.get(key) ?? String(mapping.get(key));
}

/** No apps file has a use for more; a text can nest thousands of levels. */
const MAX_DEPTH = 64;

/** How many values and characters aliases may repeat. A few lines can stand for more than fits into memory. */
const MAX_REPEATED = 1_000_000;

/** Where the reader's own words are for developers. */
const REASONS: Partial<Record<ErrorCode, string>> = {
  MULTIPLE_DOCS: "A second document begins",
  RESOURCE_EXHAUSTION: "Nested too deeply",
};

/** Reads a YAML text that anybody may have written, in time and memory that grow with its length only. */
export function readYaml(text: string): YamlValue {
  const lines = new LineCounter();
  const document = parseYaml(text, lines);
  const [error] = document.errors;
  if (error) {
    const reason = REASONS[error.code] ?? error.message.split("\n", 1)[0]!;
    // What never ends is missed in the line after the last one.
    throw invalid(reason, lines, Math.min(error.pos[0], text.trimEnd().length));
  }
  return new Reader(lines).value(document.contents, 0);
}

export function parseYaml(text: string, lines: LineCounter): Document.Parsed {
  return parseDocument(text, {
    intAsBigInt: true,
    lineCounter: lines,
    // An excerpt for each of thousands of errors takes minutes.
    prettyErrors: false,
    // Dates, sets and bytes are nothing that a setting takes, whichever version of YAML a text names.
    schema: "core",
    resolveKnownTags: false,
    // The reader compares each key with all others; `#mapping` looks them up.
    uniqueKeys: false,
  });
}

function invalid(reason: string, lines: LineCounter, offset: number): AppsYamlError {
  const { line, col } = lines.linePos(offset);
  return new AppsYamlError(`Not valid YAML: ${reason} at line ${line}, column ${col}`, "");
}

type Anchored = { value: YamlValue; size: number; numberText: string | undefined };

class Reader {
  readonly #lines: LineCounter;
  readonly #anchors = new Map<string, Anchored>();
  /** The values and characters read so far, those that aliases repeat included. */
  #size = 0;
  #repeated = 0;

  constructor(lines: LineCounter) {
    this.#lines = lines;
  }

  value(node: Node | null, depth: number): YamlValue {
    if (!node) return null;
    if (depth > MAX_DEPTH) throw this.#invalid("Nested too deeply", node);
    if (isAlias(node)) return this.#alias(node.source, node);

    const anchor = isMap(node) || isSeq(node) || isScalar(node) ? node.anchor : undefined;
    // Until its value is complete, an alias to it would be a value that holds itself.
    if (anchor) this.#anchors.delete(anchor);
    const before = this.#size;
    const value = this.#content(node, depth);
    // A number can have as many digits as a text has characters.
    this.#size += isScalar(node) ? 1 + (node.source?.length ?? 0) : 1;
    if (anchor)
      this.#anchors.set(anchor, { value, size: this.#size - before, numberText: this.#numberText(node, value) });
    return value;
  }

  #numberText(node: Node | null, value: YamlValue): string | undefined {
    if (typeof value !== "number" && typeof value !== "bigint") return undefined;
    return isAlias(node) ? this.#anchors.get(node.source)?.numberText : isScalar(node) ? node.source : undefined;
  }

  #content(node: Node, depth: number): YamlValue {
    if (isMap(node)) return this.#mapping(node, depth);
    if (isSeq(node)) return node.items.map((item) => this.value(item as Node | null, depth + 1));
    return isScalar(node) ? (node.value as YamlValue) : null;
  }

  #alias(name: string, node: Node): YamlValue {
    const anchored = this.#anchors.get(name);
    if (!anchored) throw this.#invalid(`The alias *${name} stands for nothing before it`, node);
    this.#size += anchored.size;
    this.#repeated += anchored.size;
    if (this.#repeated > MAX_REPEATED) throw this.#invalid("Aliases repeat too much", node);
    return anchored.value;
  }

  #mapping(node: YAMLMap, depth: number): YamlMapping {
    const mapping: YamlMapping = new Map();
    const texts = new Map<string, string>();
    numberTexts.set(mapping, texts);
    const merged: YamlMapping[] = [];
    for (const pair of node.items) {
      const key = pair.key as Node | null;
      const name = this.#key(key, depth);
      const value = this.value(pair.value as Node | null, depth + 1);
      if (name === "<<" && isScalar(key) && key.type === "PLAIN") merged.push(...this.#mergeSources(value, key));
      else if (mapping.has(name)) throw this.#invalid(`The key "${name}" stands twice in one mapping`, key ?? node);
      else {
        mapping.set(name, value);
        const text = this.#numberText(pair.value as Node | null, value);
        if (text !== undefined) texts.set(name, text);
      }
    }
    for (const source of merged)
      for (const [name, value] of source) {
        if (mapping.has(name)) continue;
        mapping.set(name, value);
        const text = numberTexts.get(source)?.get(name);
        if (text !== undefined) texts.set(name, text);
      }
    return mapping;
  }

  #key(key: Node | null, depth: number): string {
    if (key === null) return "";
    const value = this.value(key, depth + 1);
    if (typeof value === "string") return value;
    if (!isScalar(key)) throw this.#invalid("A key must be a text", key);
    return key.source ?? "";
  }

  /** What `<<` adds: the keys of one mapping or of several, the first ones counting. */
  #mergeSources(value: YamlValue, key: Node): YamlMapping[] {
    const sources = Array.isArray(value) ? value : [value];
    if (!sources.every((source) => source instanceof Map)) throw this.#invalid('"<<" takes mappings only', key);
    return sources;
  }

  #invalid(reason: string, { range }: Node): AppsYamlError {
    return invalid(reason, this.#lines, range?.[0] ?? 0);
  }
}
