import { UnreadableOutput } from "#lib/db-browser/adapters/json-payload.ts";
import { cutText } from "#shared/cut-text.ts";
import { sentenceOf } from "../base/sentence-of.ts";
import { ClientFailed, OutputTooLarge } from "./database-shell.ts";

const ENGINE_ERROR_MAX_CHARS = 600;

/** Warnings that clients print beside what went wrong. */
const CLIENT_NOISE_RE = new RegExp(
  [
    "WARNING: option --ssl-verify-server-cert",
    "mysql: \\[Warning\\] Using a password on the command line",
    "\\S*mysql: Deprecated program name\\.",
    "\\(node:\\d+\\) Warning: Setting the NODE_TLS_REJECT_UNAUTHORIZED",
    "\\(Use `node --trace-warnings",
  ]
    .map((line) => `^${line}`)
    .join("|"),
  "i",
);

const UNREAD_CHANGE =
  "The changes may have been saved, but the database's answer could not be read. Load the table again before you save them once more.";

const MISSING: readonly [RegExp, string][] = [
  [
    /response from daemon: (?:No such container|Container \S+ is not running)/i,
    "The workspace is stopped. Start it from the Environment tab.",
  ],
  [missing("sqlite3"), "sqlite3 is not available in this workspace."],
  [missing("(?:mysql|mariadb)"), "the mysql client is not available in this workspace and could not be installed."],
  [
    new RegExp(`${missing("psql").source}|nix-env`, "i"),
    "psql is not available in this workspace and could not be installed.",
  ],
];

/** PostgreSQL quotes the line that it stopped at. Those that only hold what we write around a statement say nothing. */
const OWN_LINE_RE = /^LINE \d+:.*__tarn_/;
/** It points into the line above, from where it no longer stands. */
const POINTER_RE = /^(?:error here ---)?\^(?:--- error here)?$/;

function missing(program: string): RegExp {
  return new RegExp(`${program}: (?:command )?not found|command not found: ${program}`, "i");
}

/** What the person reads of a request that failed. */
export function engineErrorMessage(error: unknown): string {
  if (!(error instanceof ClientFailed)) return sentenceOf(error, "The query could not be run.");
  const said = error.output
    .split("\n")
    .map(cleanLine)
    .filter((line) => line !== "")
    .join("\n");
  if (UNHEARD_ANSWER.test(said)) return "The search engine did not answer in time. It may still be working on it.";
  // What the engine itself says of a time-out tells more.
  if (/timed out|ETIMEDOUT|SIGTERM|SIGKILL/i.test(said) && !/^(?:ERROR|FATAL)/i.test(said))
    return "The query took too long and was cancelled.";
  return MISSING.find(([sign]) => sign.test(said))?.[1] ?? sentence(said);
}

/** The server found out that what looked like a read, such as the call of a function, changes something. */
export function isHiddenWrite(error: unknown): boolean {
  return error instanceof ClientFailed && /cannot execute .+ in a read.only transaction/i.test(error.output);
}

/** The request was sent, and the client gave up on the answer or lost it. */
const UNHEARD_ANSWER = /curl: \((?:18|28|52|56)\)/;

/** The server ended without a word while it worked, maybe right after it had saved. */
export function isCutOff(error: unknown): boolean {
  if (!(error instanceof ClientFailed) || /FATAL:/.test(error.output)) return false;
  return (
    UNHEARD_ANSWER.test(error.output) ||
    /connection to server was lost|Lost connection to .*during query/i.test(error.output)
  );
}

function cleanLine(line: string): string {
  const isEmpty = [CLIENT_NOISE_RE, OWN_LINE_RE, POINTER_RE].some((noise) => noise.test(line.trim()));
  if (isEmpty) return "";
  return line
    .replace(/^psql:[^:]*:\d+:\s*/, "")
    .replace(/^LINE \d+: /, "")
    .replace(/^(?:Error|Parse error|Runtime error):?\s*(?:near line \d+:\s*)?(?:in prepare, |stepping, )?/, "")
    .trim();
}

function sentence(message: string): string {
  if (message === "") return "The database command failed.";
  return message.length > ENGINE_ERROR_MAX_CHARS ? `${cutText(message, ENGINE_ERROR_MAX_CHARS)}…` : message;
}

/** The same for a change. Its script checks that each edit met one row, and its rows are read back once it is made. */
export function changeErrorMessage(error: unknown): string {
  if (error instanceof OutputTooLarge || error instanceof UnreadableOutput) return UNREAD_CHANGE;
  const message = engineErrorMessage(error);
  const count = /TARN_ROWCOUNT:\s*(\d+)\s*change/i.exec(message)?.[1];
  if (count !== undefined) return rowCountMessage(Number(count));
  // These engines stop at the first check that fails.
  const isCheck = /constraint|cannot be null/i.test(message) && /\b(?:tarn_one_row|__tarn_assert)\b/i.test(message);
  return isCheck ? rowCountMessage(1) : message;
}

function rowCountMessage(count: number): string {
  const changes = count === 1 ? "1 change" : `${count} changes`;
  return `${changes} did not affect exactly one row — the row may have been changed or deleted by someone else. Nothing was saved.`;
}
