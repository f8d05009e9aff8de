import { DbQueryError } from "../query-error.ts";

const LINE_BREAK_RE = /[\n\r\u2028\u2029]/;
/** What stands before a "/" that begins a regular expression, and no division. */
const BEFORE_REGEX = "([{,;:=!&|?+-*%<>~^";

/**
 * A copy of the statement, position for position, with blanks for what stands in strings and regular expressions and for
 * comments: what is left is code.
 */
export function maskJs(text: string): string {
  let masked = "";
  let previous = "";
  /** Up to the end of a literal or a comment. */
  const skip = (end: number) => {
    const inside = text.slice(masked.length, end);
    masked += inside.replace(/[^\n\r\u2028\u2029]/g, " ");
  };
  while (masked.length < text.length) {
    const at = masked.length;
    const character = text[at]!;
    const two = text.slice(at, at + 2);
    if (two === "//") {
      const length = text.slice(at).search(LINE_BREAK_RE);
      skip(length === -1 ? text.length : at + length);
      continue;
    }
    if (two === "/*") {
      const end = text.indexOf("*/", at + 2);
      skip(end === -1 ? text.length : end + 2);
      continue;
    }
    masked += character;
    const isRegex = character === "/" && (previous === "" || BEFORE_REGEX.includes(previous));
    if (isRegex || `"'\``.includes(character)) {
      const end = isRegex ? endOfRegex(text, at + 1) : endOfString(text, at + 1, character);
      skip(end);
      if (text[end] === character) masked += character;
    }
    if (character.trim() !== "") previous = character;
  }
  return masked;
}

function endOfString(text: string, start: number, quote: string): number {
  let at = start;
  while (at < text.length && text[at] !== quote) at += text[at] === "\\" ? 2 : 1;
  return Math.min(at, text.length);
}

function endOfRegex(text: string, start: number): number {
  let inClass = false;
  let at = start;
  while (at < text.length && !LINE_BREAK_RE.test(text[at]!) && (inClass || text[at] !== "/")) {
    if (text[at] === "[") inClass = true;
    else if (text[at] === "]") inClass = false;
    at += text[at] === "\\" ? 2 : 1;
  }
  return Math.min(at, text.length);
}

/** The text of a call's first argument. The masked copy tells where it ends. */
export function firstArgument(text: string, masked: string, start: number): string {
  let depth = 1;
  for (let at = start; at < masked.length; at++) {
    if ("([{".includes(masked[at]!)) depth++;
    else if (")]}".includes(masked[at]!)) depth--;
    if (depth === 0 || (depth === 1 && masked[at] === ",")) return text.slice(start, at).trim();
  }
  throw new DbQueryError("That statement has an unclosed argument list.");
}

/** Methods and functions that change nothing, whatever they are given. */
const READING_CALLS = new Set(
  `aggregate allowDiskUse batchSize collation comment count countDocuments currentOp dataSize distinct
  estimatedDocumentCount explain find findOne forEach getCollection getCollectionInfos getCollectionNames getIndexes
  getName getSiblingDB getUsers hasNext hello hint hostInfo isCapped itcount limit map max maxTimeMS min next pretty
  projection returnKey serverStatus size skip sort stats storageSize toArray totalIndexSize totalSize version
  BinData Date Decimal128 Double ISODate Int32 Long MaxKey MinKey NumberDecimal NumberInt NumberLong ObjectId RegExp
  Timestamp UUID now print printjson`.split(/\s+/),
);
const VALUES = new Set(["Date", "true", "false", "null", "undefined", "new", "Infinity", "NaN"]);

/**
 * Whether a statement surely changes nothing. The shell runs any JavaScript, in which a write can take countless forms, so
 * this knows the few that queries are written in: calls of known methods with plain values, and functions of one
 * expression. Everything else may write.
 */
export function onlyReads(statement: string): boolean {
  const parameters = new Set<string>();
  const code = maskJs(statement)
    .replace(/^\s*db(?=\s*\.)/, "")
    .replace(/(?<=[([{,:]\s*)\/\s+\/[a-z]*/g, '""')
    .replace(/(?<=\b(?:map|forEach)\s*\(\s*)(?:(\w+)|\(\s*(\w+)\s*\))\s*=>/g, (_arrow, bare, bracketed) => {
      parameters.add(bare ?? bracketed);
      return "";
    });
  // Neither templates, escapes, operators that join texts, nor calls of something computed.
  if (!/^[\p{L}\p{N}_$\s"'.,:(){}[\]*-]*$/u.test(code) || /[)\]}"']\s*\(|\.\s*\.|--/.test(code)) return false;
  const names = /([.]?)\s*(?<![\p{L}\p{N}_$])([\p{L}_$][\p{L}\p{N}_$]*)\s*([(:]?)/gu;
  for (const [, before, name = "", after] of code.matchAll(names)) {
    const isField = before === "." || after === ":";
    const isKnown = after === "(" ? READING_CALLS.has(name) : isField || VALUES.has(name) || parameters.has(name);
    if (!isKnown) return false;
  }
  return !/\baggregate\b/.test(code) || !WRITING_STAGE_RE.test(statement);
}

/** An escape, too, can spell the name of a stage that writes: "$\x6fut". */
const WRITING_STAGE_RE = /\$(?:out|merge)\b|\\[xu\d\s$omeg]/;
