/*
 * Reads delimited text or JSON lines into one shape, a header and rows of strings. Both ways give
 * each row as many cells as the header, with empty strings where a value is absent.
 */
import Papa from "papaparse";

export type TableContents = { header: readonly string[]; rows: readonly (readonly string[])[] };

const cellText = (value: unknown): string => {
  if (value === undefined || value === null) return "";
  return typeof value === "string" ? value : JSON.stringify(value);
};

/** The table in a text, read by the extension of its file. */
export function readTable(content: string, ext: string): TableContents {
  return ext === "jsonl" || ext === "ndjson"
    ? readJsonLines(content)
    : readDelimited(content, ext === "tsv" ? "\t" : ",");
}

/** The first row names the columns. A row that is longer than it has columns without a name. */
function readDelimited(content: string, delimiter: string): TableContents {
  const { data } = Papa.parse<string[]>(content, { delimiter, skipEmptyLines: true });
  const [header = [], ...rows] = data;
  // The widest row sets the width, the header included. With a header of two cells and a row of
  // three, the header gets an empty third; a text without rows gives an empty table.
  const width = data.reduce((widest, row) => Math.max(widest, row.length), 0);
  const filled = (row: string[]) => [...row, ...Array<string>(width - row.length).fill("")];
  return { header: filled(header), rows: rows.map(filled) };
}

export function readJsonLines(content: string): TableContents {
  const lines = content.split(/\r?\n/).filter((line) => line.trim() !== "");
  const records = lines.map((line): Record<string, unknown> => {
    try {
      const value: unknown = JSON.parse(line);
      const isObject = typeof value === "object" && value !== null && !Array.isArray(value);
      return isObject ? (value as Record<string, unknown>) : { value };
    } catch {
      // A line that can't be parsed is kept whole in a column of its own, and the others are still
      // read.
      return { "(invalid JSON)": line };
    }
  });
  // Columns stand in the order in which their keys first appear. The lines {"a":1} and {"b":2}
  // give the columns a and b, with the rows "1", "" and "", "2".
  const header = [...new Set(records.flatMap(Object.keys))];
  // Without this check, a column named toString would find the inherited function in records that
  // lack the key.
  const own = (record: Record<string, unknown>, key: string) => (Object.hasOwn(record, key) ? record[key] : undefined);
  return { header, rows: records.map((record) => header.map((key) => cellText(own(record, key)))) };
}
