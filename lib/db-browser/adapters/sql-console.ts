import { DbQueryError } from "../query-error.ts";

/** Where an engine finds texts, comments and quoted names. What it reads otherwise than we do could hide a write. */
export interface SqlSyntax {
  /** `$$ … $$` and `$tag$ … $tag$` are texts. */
  dollarQuotes?: boolean;
  /** `E'…'` is a text in which a backslash escapes the next character. */
  escapeTexts?: boolean;
  /** A block comment may hold others. */
  nestedComments?: boolean;
  /** The same in every text. */
  backslashEscapes?: boolean;
  /** `#` begins a comment. */
  hashComments?: boolean;
  /** Two dashes begin a comment only before a blank: otherwise they subtract a negative number. */
  spacedDashComments?: boolean;
  /** The server runs what stands in a comment that begins with an exclamation mark. */
  runningComments?: boolean;
  backtickIdentifiers?: boolean;
  /** `[…]` is a name. */
  bracketIdentifiers?: boolean;
  /** `CREATE TRIGGER … BEGIN …; …; END` is one statement. */
  triggerBodies?: boolean;
}

export const POSTGRES_SYNTAX: SqlSyntax = {
  dollarQuotes: true,
  escapeTexts: true,
  nestedComments: true,
};
export const SQLITE_SYNTAX: SqlSyntax = {
  backtickIdentifiers: true,
  bracketIdentifiers: true,
  triggerBodies: true,
};
export const MYSQL_SYNTAX: SqlSyntax = {
  backslashEscapes: true,
  hashComments: true,
  spacedDashComments: true,
  runningComments: true,
  backtickIdentifiers: true,
};

const READ_KEYWORDS = new Set(["SELECT", "WITH", "VALUES", "TABLE", "SHOW", "DESCRIBE", "DESC", "EXPLAIN", "PRAGMA"]);
/** The reads whose rows can be limited. */
const WRAPPABLE_KEYWORDS = new Set(["SELECT", "WITH", "VALUES", "TABLE"]);
const WRITE_VERBS = new Set(["INSERT", "UPDATE", "DELETE", "MERGE", "REPLACE"]);

export interface ConsoleStatement {
  /** Without the closing semicolon. Comments stay, and the last one may run to the end: begin a new line after it. */
  sql: string;
  /** In capitals, and empty when it begins with something else than a word. */
  keyword: string;
  kind: "read" | "write";
  wrappable: boolean;
}

/** The one statement of a console's text. */
export function consoleStatement(text: string, syntax: SqlSyntax): ConsoleStatement {
  const [sql, ...others] = splitSqlStatements(asClientsRead(text), syntax);
  if (sql === undefined) throw new DbQueryError("There is nothing to run.");
  if (others.length > 0) throw new DbQueryError("One statement at a time.");
  const code = tokens(sql, syntax).filter(({ kind }) => kind !== "blank");
  if (code.some(({ text }) => text === "\\")) {
    throw new DbQueryError("A backslash outside a text begins a command of the client program. Only SQL is run here.");
  }
  const keyword = leadingKeyword(code);
  const reads = READ_KEYWORDS.has(keyword) && !(keyword === "WITH" && writesAfterWith(code));
  return {
    sql,
    keyword,
    kind: reads ? "read" : "write",
    wrappable: reads && WRAPPABLE_KEYWORDS.has(keyword),
  };
}

/** Some clients end a line at a carriage return, or read none of it after a NUL. */
function asClientsRead(text: string): string {
  return text.replaceAll("\0", "").replace(/\r\n?/g, "\n");
}

/** The statements between the semicolons, each with its comments. What is only comments is none. */
function splitSqlStatements(text: string, syntax: SqlSyntax): string[] {
  const pieces: Token[][] = [[]];
  for (const token of tokens(text, syntax)) {
    const piece = pieces.at(-1)!;
    if (token.text === ";" && !(syntax.triggerBodies && isInTrigger(piece))) pieces.push([]);
    else piece.push(token);
  }
  return pieces
    .filter((piece) => piece.some(({ kind }) => kind !== "blank"))
    .map((piece) =>
      piece
        .map((token) => token.text)
        .join("")
        .trim(),
    );
}

/** Its body ends at the word END behind a semicolon. */
function isInTrigger(piece: readonly Token[]): boolean {
  const code = piece.filter(({ kind }) => kind !== "blank").map((token) => token.text.toUpperCase());
  const isTrigger = /^CREATE (?:TEMP |TEMPORARY )?TRIGGER /.test(code.slice(0, 4).join(" "));
  return isTrigger && code.includes("BEGIN") && code.slice(-2).join(" ") !== "; END";
}

interface Token {
  /** White space and comments are blank. */
  kind: "blank" | "quoted" | "word" | "mark";
  text: string;
}

function leadingKeyword(code: readonly Token[]): string {
  const first = code.find(({ text }) => text !== "(");
  return first?.kind === "word" ? first.text.toUpperCase() : "";
}

/** Both `WITH … (DELETE …)` and `WITH … (…) DELETE …`. A function named like a verb has a parenthesis behind it. */
function writesAfterWith(code: readonly Token[]): boolean {
  return code.some(
    ({ kind, text }, index) =>
      kind === "word" &&
      WRITE_VERBS.has(text.toUpperCase()) &&
      /^[()]$/.test(code[index - 1]?.text ?? "") &&
      code[index + 1]?.text !== "(",
  );
}

function tokens(text: string, syntax: SqlSyntax): Token[] {
  const found: Token[] = [];
  for (let at = 0; at < text.length; ) {
    const token = tokenAt(text, at, syntax);
    found.push(token);
    at += token.text.length;
  }
  return found;
}

/** Such a text goes on after a line break, with its escapes. */
const ESCAPE_TEXT = /e'(?:[^'\\]|\\.|''|'[ \t\f]*(?:--[^\n]*)?\n(?:[ \t\n\f]|--[^\n]*\n)*')*(?<end>'|$)/isy;
/** To these engines every character beyond ASCII is a letter, blanks and emoji too. */
const DOLLAR_TEXT = /(\$(?:[A-Za-z_\x80-\uffff][\w\x80-\uffff]*)?\$).*?(?<end>\1|$)/sy;

function tokenAt(text: string, at: number, syntax: SqlSyntax): Token {
  const take = (pattern: RegExp): string | undefined => {
    pattern.lastIndex = at;
    const found = pattern.exec(text);
    if (found?.groups?.["end"] === "") throw unclosed();
    return found?.[0];
  };
  const blank =
    take(/[ \t\n\v\f]+/y) ??
    take(syntax.spacedDashComments ? /--(?=\s|$)[^\n]*/y : /--[^\n]*/y) ??
    (syntax.hashComments ? take(/#[^\n]*/y) : undefined) ??
    blockComment(text, at, syntax);
  if (blank) return { kind: "blank", text: blank };
  const quoted =
    (syntax.escapeTexts ? take(ESCAPE_TEXT) : undefined) ??
    take(syntax.backslashEscapes ? /(['"])(?:(?!\1)[^\\]|\\.)*(?<end>\1|$)/sy : /(['"])(?:(?!\1).)*(?<end>\1|$)/sy) ??
    (syntax.backtickIdentifiers ? take(/`[^`]*(?<end>`|$)/y) : undefined) ??
    (syntax.bracketIdentifiers ? take(/\[[^\]]*(?<end>\]|$)/y) : undefined) ??
    (syntax.dollarQuotes ? take(DOLLAR_TEXT) : undefined);
  if (quoted) return { kind: "quoted", text: quoted };
  // A dollar sign within a name begins no text.
  const word = take(/[A-Za-z_\x80-\uffff][\w$\x80-\uffff]*/y);
  if (word) return { kind: "word", text: word };
  return { kind: "mark", text: text.charAt(at) };
}

function blockComment(text: string, start: number, syntax: SqlSyntax): string | undefined {
  if (!text.startsWith("/*", start)) return undefined;
  if (syntax.runningComments && /^M?!/.test(text.slice(start + 2, start + 4))) {
    throw new DbQueryError(
      "The server runs what stands in a comment that begins with /*!. Write it without the comment.",
    );
  }
  const marks = syntax.nestedComments ? /\/\*|\*\//g : /\*\//g;
  marks.lastIndex = start + 2;
  for (let depth = 1; depth > 0; ) {
    const mark = marks.exec(text);
    if (!mark) throw unclosed();
    depth += mark[0] === "/*" ? 1 : -1;
  }
  return text.slice(start, marks.lastIndex);
}

/** It would take in what we write after the statement, such as the end of its transaction. */
function unclosed(): DbQueryError {
  return new DbQueryError("A quoted text or a comment in this statement has no end.");
}
