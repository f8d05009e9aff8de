import { parseExactJson, UnreadableOutput } from "./json-payload.ts";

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
