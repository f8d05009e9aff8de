import type {
  DbCatalogEntry,
  DbConsoleMode,
  DbCountQuery,
  DbEngineKind,
  DbRow,
  DbRowKey,
  DbRowOp,
  DbRowQuery,
  DbTableDescription,
  DbTableRef,
} from "#shared/db-browser/types.ts";

/** The name under which a SQLite row's rowid is shown, and comes back as its key. */
export const ROWID_COLUMN = "_rowid";

/** The default of a column that the engine numbers itself, where it reports none. */
export const AUTO_INCREMENT = "auto_increment";

/** One run of an engine's client program in the workspace's container. No shell takes part unless `argv` names one. */
export interface DbOp {
  argv: readonly string[];
  /** What the program reads. With the empty text it reads an empty input. */
  stdin: string;
}

export interface ParsedRows {
  /** Up to one more than the page holds: the extra row tells that there is a further page. */
  rows: DbRow[];
  /** Only where the engine counts the matches anyway. */
  total?: number;
}

/** What the edits left behind, each list in their order. A row that was not read back is an empty record. */
export interface ParsedMutateResult {
  updated: { key: DbRowKey; row: DbRow }[];
  deleted: DbRowKey[];
  inserted: DbRow[];
  /** Present only when the request replaced something. */
  replaced?: { key: DbRowKey; row: DbRow }[];
  /** The edit, counted from 0, at which an engine without transactions stopped. */
  failed?: { index: number; message: string };
}

export type ParsedConsoleResult =
  | { kind: "rows"; columns: string[]; rows: DbRow[]; hasMore: boolean; total?: number }
  | { kind: "affected"; count: number; committed: boolean; tag?: string }
  | { kind: "raw"; text: string };

/**
 * One engine: it writes what its client program is to run, and reads what the program printed.
 * A builder throws a DbQueryError in place of a run. A parser gets the whole output of a run that ended with 0.
 */
export interface DbAdapter {
  readonly kind: DbEngineKind;

  /** Only the engines that choose one database of a server have these two. */
  databases?(): DbOp;
  parseDatabases?(stdout: string): string[];

  catalog(): DbOp;
  parseCatalog(stdout: string): DbCatalogEntry[];

  describe(table: DbTableRef): DbOp;
  /** Without columns there is no such table. With columns it has its row identity. */
  parseDescribe(stdout: string, table: DbTableRef): DbTableDescription;

  /** Asks for one row more than the page holds. */
  rows(table: DbTableRef, query: DbRowQuery, description: DbTableDescription): DbOp;
  parseRows(stdout: string): ParsedRows;

  count(table: DbTableRef, query: DbCountQuery, description: DbTableDescription): DbOp;
  parseCount(stdout: string): number;

  mutate(table: DbTableRef, ops: readonly DbRowOp[], description: DbTableDescription): DbOp;
  parseMutate(stdout: string, ops: readonly DbRowOp[]): ParsedMutateResult;

  console(text: string, mode: DbConsoleMode): DbOp;
  parseConsole(stdout: string, text: string, mode: DbConsoleMode): ParsedConsoleResult;
}
