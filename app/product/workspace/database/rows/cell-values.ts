import { longNumberDocument, parseExactJson } from "#lib/db-browser/adapters/json-payload.ts";
import type { DbCell, DbColumn, DbRow } from "#shared/db-browser/types.ts";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";

/** Stands for NULL in a list of choices. */
export const NULL_MARKER = "__tarn_null__";
/** A longer text is cut on the screen, and can be opened. */
const LONG_TEXT = 120;

export type CellKind = "null" | "number" | "boolean" | "json" | "timestamp" | "text";
export type CellDisplay = {
  text: string;
  /** The whole value. */
  full: string;
  kind: CellKind;
  expandable: boolean;
};
export type ColumnClass = "text" | "enum" | "boolean" | "integer" | "number" | "datetime" | "date" | "time" | "json";

const TIME = String.raw`\d{2}:\d{2}(?::\d{2}(?:[.,]\d+)?)?`;
const ZONE = String.raw`\s?(?:Z|[+-]\d{2}(?::?\d{2}(?::?\d{2})?)?)`;
const TIMESTAMP = new RegExp(String.raw`^(\d{4,}-\d{2}-\d{2})[T ](${TIME})(?:${ZONE})?$`, "i");
/** Date, hours and minutes, seconds, and what follows them. */
const DATE_TIME = /^(\d{4,}-\d{2}-\d{2})[T ](\d{2}:\d{2})(:\d{2})?(.*)$/s;
const DATE_TIME_REST = /^(?:[.,]\d+)?\s?(?:Z|[+-]\d{2}(?::?\d{2}(?::?\d{2})?)?)?(?: BC)?$/i;
const CLOCK = /^(-?\d{2,3}:[0-5]\d)(:[0-5]\d)?(.*)$/s;
const WHOLE_NUMBER = /^[+-]?\d+$/;

export function formatCell(value: DbCell | bigint | undefined): CellDisplay {
  if (value === null || value === undefined) return plain("NULL", "null");
  if (typeof value === "number" || typeof value === "bigint") return plain(String(value), "number");
  if (typeof value === "boolean") return plain(String(value), "boolean");
  if (typeof value === "object") {
    const text = jsonText(value);
    return { text, full: text, kind: "json", expandable: true };
  }
  const [, date, time] = TIMESTAMP.exec(value) ?? [];
  if (date) return { text: `${date} ${time}`, full: value, kind: "timestamp", expandable: false };
  return { text: value, full: value, kind: "text", expandable: value.length > LONG_TEXT };
}

const plain = (text: string, kind: CellKind): CellDisplay => ({ text, full: text, kind, expandable: false });

function jsonText(value: unknown, indent?: number): string {
  try {
    return JSON.stringify(value, null, indent);
  } catch {
    return String(value); // No row holds such a value; a caller may.
  }
}

const INTEGER =
  /(?:^|\b|big|medium|small|tiny)int(?:eger)?\d*$|^(?:big|small)?serial\d?$|^(?:unsigned_)?long$|^(?:short|byte|year|oid)$/;
const NUMBER = /^(?:numeric|decimal|dec|fixed|real|number|(?:half_|scaled_)?float\d?|double(?: precision)?)$/;

/** How the values of a column are written, whichever engine names its type. */
export function columnClass({ type, enumValues }: Pick<DbColumn, "type" | "enumValues">): ColumnClass {
  if (enumValues) return "enum";
  const types = type.toLowerCase().split("|");
  // Documents of one collection may differ: what is not there has no type of its own.
  const named = types.filter((name) => name !== "null");
  if (named.length > 1) return "text";
  const base = (named[0] ?? "")
    .replace(/\([^)]*\)/g, " ")
    .replace(/\b(?:unsigned|zerofill)\b/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  if (base.endsWith("[]") || /^(?:jsonb?|array|object|nested|flattened)$/.test(base)) return "json";
  if (/^bool(?:ean)?$/.test(base)) return "boolean";
  if (INTEGER.test(base)) return "integer";
  if (NUMBER.test(base)) return "number";
  if (/^(?:timestamp|datetime)/.test(base)) return "datetime";
  if (base === "date") return "date";
  return /^time(?:tz)?\b/.test(base) ? "time" : "text";
}

/** Figures stand at the right. */
export const isFigure = (column: Pick<DbColumn, "type" | "enumValues"> | undefined): boolean =>
  column !== undefined && ["integer", "number"].includes(columnClass(column));

/** The text that an editor starts from. */
export function cellInputText(column: DbColumn, value: DbCell | undefined): string {
  const kind = columnClass(column);
  if (value === null || value === undefined) return kind === "enum" || kind === "boolean" ? NULL_MARKER : "";
  if (typeof value === "object") return jsonText(value, 2);
  // SQLite has no other booleans.
  if (kind === "boolean" && (value === 0 || value === 1)) return String(value === 1);
  const text = (kind === "json" ? longNumberDocument(String(value), 2) : null) ?? String(value);
  if (typeof value === "boolean" || (kind !== "datetime" && kind !== "date")) return text;
  const [, date, time] = DATE_TIME.exec(text) ?? [];
  if (!date) return text;
  return kind === "date" ? date : `${date}T${time}`;
}

export type ParsedCell = { value: DbCell; error?: undefined } | { error: string; value?: undefined };

/** The value that a text stands for in a column. An edit that changes nothing keeps what is stored, to the last digit. */
export function parseCellInput(
  column: DbColumn,
  text: string,
  current?: DbCell | undefined,
  /** What stands between date and time where the cell has neither yet. */
  newSeparator: "T" | " " = "T",
): ParsedCell {
  if (current !== undefined && cellInputText(column, current) === text) return { value: current };
  const kind = columnClass(column);
  const { name, nullable, enumValues = [] } = column;
  const input = kind === "text" ? text : text.trim();
  if (input === NULL_MARKER || (input === "" && kind !== "text")) {
    if (nullable) return { value: null };
    const wanted = input === "" ? "it needs a value" : "pick a value";
    return { error: `${name} is NOT NULL — ${wanted}.` };
  }
  switch (kind) {
    case "text":
      return { value: input === "" && nullable ? null : input };
    case "enum":
      return enumValues.includes(input)
        ? { value: input }
        : { error: `${input} is not one of: ${enumValues.join(", ")}` };
    case "boolean":
      if (/^(?:true|t|1|yes|y)$/i.test(input)) return { value: true };
      if (/^(?:false|f|0|no|n)$/i.test(input)) return { value: false };
      return { error: `${name} takes true or false.` };
    case "integer": {
      if (!WHOLE_NUMBER.test(input)) return { error: `${name} takes a whole number.` };
      const value = Number(input);
      return { value: Number.isSafeInteger(value) ? value : input };
    }
    case "number": {
      const value = Number(input);
      if (!Number.isFinite(value)) return { error: `${name} takes a number.` };
      return { value: keepsDigits(input, value) ? value : input };
    }
    case "datetime": {
      const [, date, minutes, seconds, rest = ""] = DATE_TIME.exec(input) ?? [];
      if (!date || !isDate(date) || !isClock(minutes!) || !DATE_TIME_REST.test(rest))
        return { error: "Enter a date and time like 2026-09-02T14:30." };
      // SQLite sorts dates as texts: only in the form of the others they are in order.
      const [, oldDate, , , oldRest = ""] = DATE_TIME.exec(typeof current === "string" ? current : "") ?? [];
      const separator = oldDate ? String(current)[oldDate.length] : newSeparator;
      // The field for a date shows no more than minutes.
      const end = seconds ? `${seconds}${rest}` : `:00${rest || oldRest.replace(/^[.,]\d+/, zeros)}`;
      return { value: `${date}${separator}${minutes}${end}` };
    }
    case "date":
      return isDate(input) ? { value: input } : { error: "Enter a date like 2026-09-02." };
    case "time": {
      const [, minutes, seconds = ":00", rest = ""] = CLOCK.exec(input) ?? [];
      if (!minutes || !DATE_TIME_REST.test(rest)) return { error: "Enter a time like 14:30." };
      return { value: `${minutes}${seconds}${rest}` };
    }
    case "json": {
      const parsed = parseJson(input);
      if (parsed.error !== undefined) return parsed;
      // In a document a text is another value than a number: it goes as it was written.
      const isDocument = /^jsonb?$/i.test(column.type);
      return { value: (isDocument && longNumberDocument(input)) || (parsed.value as DbCell) };
    }
  }
}

const zeros = (fraction: string): string => fraction.replace(/\d/g, "0");

export function parseJson(text: string): { value: unknown; error?: undefined } | { error: string } {
  try {
    return { value: parseExactJson(text) };
  } catch (error) {
    const reason = failureMessage(error, "");
    return { error: reason ? `Not valid JSON — ${reason}` : "Not valid JSON." };
  }
}

/** A decimal with more digits than a number holds has to stay a text. */
function keepsDigits(text: string, value: number): boolean {
  const digits = (written: string) =>
    written.toLowerCase().replace(/e.*$/, "").replace(/[^\d]/g, "").replace(/^0+/, "");
  const [given, kept] = [digits(text), digits(String(value))];
  const trimmed = (all: string) => all.replace(/0+$/, "");
  return /^[+-]?0[box]/i.test(text) || trimmed(given) === trimmed(kept);
}

function isDate(text: string): boolean {
  const [, year, month, day] = /^(\d{4,})-(\d{2})-(\d{2})$/.exec(text) ?? [];
  if (!year) return false;
  // Beyond what a Date holds only the length of the month counts, which returns every 400 years.
  const date = new Date(Date.UTC(2000 + (Number(year) % 400), Number(month) - 1, Number(day)));
  return date.getUTCMonth() + 1 === Number(month) && date.getUTCDate() === Number(day);
}

const isClock = (minutes: string): boolean => /^(?:[01]\d|2[0-4]):[0-5]\d$/.test(minutes);

export function valuesEqual(a: unknown, b: unknown): boolean {
  if (Object.is(a, b) || a === b) return true;
  if (typeof a !== "object" || typeof b !== "object" || a === null || b === null) return false;
  if (Array.isArray(a) !== Array.isArray(b)) return false;
  if (Array.isArray(a) && a.length !== (b as unknown[]).length) return false;
  const names = Object.keys(a);
  return (
    names.length === Object.keys(b).length &&
    names.every((name) => Object.hasOwn(b, name) && valuesEqual((a as DbRow)[name], (b as DbRow)[name]))
  );
}
