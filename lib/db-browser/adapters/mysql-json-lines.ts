import type { DbRow } from "#shared/db-browser/types.ts";
import { parseExactJson, UnreadableOutput } from "./json-payload.ts";
import { parseKeepingDigits } from "./raw-json.ts";

/** Each query of the adapter prints one JSON object for each row. The client may print other lines. */
export function mysqlJsonLines<Line>(stdout: string, parse = parseExactJson): Line[] {
  const lines = stdout.split("\n").filter((line) => line.trim() !== "");
  const objects = lines.filter((line) => line.startsWith("{"));
  try {
    if (objects.length > 0 || lines.length === 0) return objects.map((line) => parse(line) as Line);
  } catch {
    // Told below, as for an output without an object.
  }
  throw new UnreadableOutput("mysql");
}

/** A document with a number that JavaScript would round stays a text, or saving it would store another number. */
export function parseMysqlRow(line: string): DbRow {
  const row = parseExactJson(line) as DbRow;
  const documents = Object.keys(row).filter((name) => typeof row[name] === "object" && row[name] !== null);
  if (documents.length === 0) return row;
  const rounded = JSON.parse(line) as DbRow;
  const whole = parseKeepingDigits(line) as DbRow;
  for (const name of documents) {
    if (JSON.stringify(row[name]) !== JSON.stringify(rounded[name])) row[name] = JSON.stringify(whole[name]);
  }
  return row;
}
