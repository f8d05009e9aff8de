/*
 * Writes a short Markdown summary of a table for a prompt. The heading, the conditions, the note
 * and the table become separate blocks, and empty ones drop out before they are joined by blank
 * lines. Values pass through the shared cell formatting, then are shortened and escaped.
 */
import type { DbRow } from "#shared/db-browser/types.ts";
import { fenced, inlineCode } from "../../fenced.ts";
import { formatCell } from "../rows/cell-values.ts";

const MOST_ROWS = 5;
const MOST_COLUMNS = 8;
const MOST_CHARACTERS = 200;

type TableContext = {
  columns?: readonly string[] | undefined;
  rows?: readonly DbRow[] | undefined;
  filter?: string | undefined;
  sort?: string | undefined;
  query?: string | undefined;
  connectionLabel?: string | undefined;
  /** The table. */
  target?: string | undefined;
  note?: string | undefined;
};

/** What a prompt about data tells of it: where it is, what was asked, and the first of its rows. */
export function tableContextText(context: TableContext): string {
  const { columns = [], rows = [], connectionLabel, target, note = "" } = context;
  // A missing text and one of only spaces both become empty, and so leave no line behind.
  const [filter, sort, query] = [context.filter, context.sort, context.query].map((text) => text?.trim() ?? "");
  const place = [connectionLabel, target].flatMap((name) => (name ? [inlineCode(name)] : []));
  const asked = [
    filter && `filter: ${filter}`,
    sort && `sort: ${sort}`,
    query && (query.includes("\n") ? `query:\n\n${fenced(query)}` : `query: ${query}`),
  ];
  const blocks = [
    `## ${place.length > 0 ? `Data of ${place.join(", ")}` : "Data"}`,
    asked.filter(Boolean).join("\n"),
    note.trim(),
  ];
  // Columns without rows, or rows without columns, give no table.
  if (columns.length > 0 && rows.length > 0) {
    const names = columns.slice(0, MOST_COLUMNS);
    const lines = rows.slice(0, MOST_ROWS).map((row) => names.map((name) => cellText(row[name])));
    // Names only what was really cut: 12 rows of 8 columns give "More rows than these are there."
    const left = [rows.length > MOST_ROWS && "rows", columns.length > MOST_COLUMNS && "columns"].filter(Boolean);
    blocks.push(
      [names.map(escaped), names.map(() => "---"), ...lines].map((line) => `| ${line.join(" | ")} |`).join("\n"),
    );
    if (left.length > 0) blocks.push(`More ${left.join(" and ")} than these are there.`);
  }
  return blocks.filter(Boolean).join("\n\n");
}

function cellText(value: DbRow[string] | undefined): string {
  const { full } = formatCell(value);
  // Cut first and escaped afterwards, so the cut can't part a backslash from its character. The
  // escaped text may therefore exceed 200 characters.
  return escaped(full.length > MOST_CHARACTERS ? `${full.slice(0, MOST_CHARACTERS)}…` : full);
}

/** A line break or a bar would end the cell. */
const escaped = (text: string) => text.replace(/[\\|`]/g, "\\$&").replace(/\s+/g, " ");
