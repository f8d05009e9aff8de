import { z } from "zod";

const DB_ENGINE_KINDS = ["postgres", "sqlite", "mysql", "elasticsearch", "opensearch", "mongodb", "redis"] as const;
export const dbEngineKindSchema = z.enum(DB_ENGINE_KINDS);
export type DbEngineKind = z.infer<typeof dbEngineKindSchema>;

const DB_FILTER_OPS = [
  "contains",
  "equals",
  "startsWith",
  "gt",
  "lt",
  "gte",
  "lte",
  "isNull",
  "notNull",
  "in",
] as const;
export const dbFilterOpSchema = z.enum(DB_FILTER_OPS);
export type DbFilterOp = z.infer<typeof dbFilterOpSchema>;

const DB_ROWS_PAGE_SIZE_DEFAULT = 50;
const DB_ROWS_PAGE_SIZE_MAX = 500;
/** A longer text in a cell is cut to this. */
export const DB_CELL_MAX_CHARS = 4_096;
/** What one command of an engine may print, in bytes of UTF-8. */
export const DB_OUTPUT_MAX_BYTES = 2 * 1_024 * 1_024;
export const DB_MUTATE_MAX_OPS = 200;
export const DB_CONSOLE_MAX_CHARS = 20_000;
/** The rows that one console statement shows. */
export const DB_CONSOLE_ROW_CAP = 500;

/** As long as its engine allows: one name that did not fit would hide the whole list that it stands in. */
const engineName = z.string().min(1);
const PATH_MAX_CHARS = 4_096;

/** A declared service, or a SQLite file of the workspace. */
export const dbConnectionRefSchema = z.discriminatedUnion("source", [
  z.object({
    source: z.literal("service"),
    name: engineName,
    /** Another database of the same server than the one that its connection URL names. */
    database: z
      .string()
      .regex(/^[^\0]{1,128}$/)
      .optional(),
  }),
  /** Relative to the workspace's root. */
  z.object({ source: z.literal("file"), path: z.string().min(1).max(PATH_MAX_CHARS) }),
]);
export type DbConnectionRef = z.infer<typeof dbConnectionRefSchema>;

export function dbConnectionId(ref: DbConnectionRef): string {
  if (ref.source === "file") return `file:${ref.path}`;
  const service = `service:${ref.name}`;
  return ref.database === undefined ? service : `${service}:database:${encodeURIComponent(ref.database)}`;
}

export const dbConnectionSummarySchema = z.object({
  id: z.string(),
  ref: dbConnectionRefSchema,
  kind: dbEngineKindSchema,
  label: z.string(),
  /** The service's image, or the file's size. */
  detail: z.string(),
  /** The service's variable that holds its connection URL. */
  envVar: z.string().nullable(),
  /** "unknown": nobody could tell whether the service runs, so a query is worth a try. */
  status: z.enum(["ready", "stopped", "unknown"]),
});
export type DbConnectionSummary = z.infer<typeof dbConnectionSummarySchema>;

export const dbTableRefSchema = z.object({
  /** Null for an engine without schemas. */
  schema: z.string().nullable(),
  name: engineName,
});
export type DbTableRef = z.infer<typeof dbTableRefSchema>;

export function dbTableId({ schema, name }: DbTableRef): string {
  return schema ? `${schema}.${name}` : name;
}

export const dbTableKindSchema = z.enum([
  "table",
  "view",
  "materialized_view",
  "index",
  "alias",
  "collection",
  "keyspace",
]);
export type DbTableKind = z.infer<typeof dbTableKindSchema>;

export const dbCatalogEntrySchema = dbTableRefSchema.extend({
  kind: dbTableKindSchema,
  /** Null when the engine has no estimate. */
  estimatedRows: z.number().nullable(),
  /** Of a search engine's index. */
  health: z.enum(["green", "yellow", "red"]).optional(),
  /** The index that an alias stands for. */
  aliasOf: z.string().optional(),
});
export type DbCatalogEntry = z.infer<typeof dbCatalogEntrySchema>;

export const dbColumnSchema = z.object({
  name: z.string(),
  /** As the engine writes it: "numeric(10,2)". */
  type: z.string(),
  nullable: z.boolean(),
  /** The expression, as the engine reports it. */
  default: z.string().nullable(),
  primaryKey: z.boolean(),
  /** The column that a foreign key points to. */
  references: z.object({ schema: z.string().nullable(), table: z.string(), column: z.string() }).nullable(),
  /** Present only when the column takes nothing but these. */
  enumValues: z.array(z.string()).optional(),
});
export type DbColumn = z.infer<typeof dbColumnSchema>;

export const dbIndexSchema = z.object({ name: z.string(), definition: z.string(), unique: z.boolean() });
export type DbIndex = z.infer<typeof dbIndexSchema>;

/** How an edit names a row: by the values of these columns. With "none" there are none, and no edits. */
export const dbRowIdentitySchema = z.object({
  kind: z.enum(["primary-key", "rowid", "document-id", "key", "none"]),
  columns: z.array(z.string()),
});
export type DbRowIdentity = z.infer<typeof dbRowIdentitySchema>;

export const dbTableDescriptionSchema = z.object({
  /** As the engine resolved it, with the schema that the request left out. */
  table: dbTableRefSchema,
  kind: dbTableKindSchema,
  columns: z.array(dbColumnSchema),
  primaryKey: z.array(z.string()),
  indexes: z.array(dbIndexSchema),
  identity: dbRowIdentitySchema.optional(),
  /** A search engine's own documents on the index. */
  mapping: z.unknown().optional(),
  settings: z.record(z.string(), z.unknown()).optional(),
  /** How many documents or keys the columns were read from, in a store without a schema. */
  inferredFromSample: z.int().optional(),
});
export type DbTableDescription = z.infer<typeof dbTableDescriptionSchema>;

export const dbRowFilterSchema = z.object({
  column: engineName,
  op: dbFilterOpSchema,
  /** For "in" a list with commas. */
  value: z.string().max(4_000).optional(),
});
export type DbRowFilter = z.infer<typeof dbRowFilterSchema>;

export const dbSortSchema = z.object({ column: engineName, direction: z.enum(["asc", "desc"]) });
export type DbSort = z.infer<typeof dbSortSchema>;

/** One page of the rows that hold the search text and pass every filter. */
export const dbRowQuerySchema = z.object({
  search: z.string().max(500).optional(),
  filters: z.array(dbRowFilterSchema).max(10).default([]),
  sort: dbSortSchema.nullable().default(null),
  page: z.int().min(0).default(0),
  pageSize: z.int().min(1).max(DB_ROWS_PAGE_SIZE_MAX).default(DB_ROWS_PAGE_SIZE_DEFAULT),
});
export type DbRowQuery = z.infer<typeof dbRowQuerySchema>;

export const dbCountQuerySchema = dbRowQuerySchema.pick({ search: true, filters: true });
export type DbCountQuery = z.infer<typeof dbCountQuerySchema>;

export type DbCell = string | number | boolean | null | DbCell[] | { [field: string]: DbCell };

/** Column name to value. A page holds tens of thousands of cells, for which `z.json()` is several times slower. */
export const dbRowSchema = z.record(z.string(), z.custom<DbCell>(isJson));
export type DbRow = z.infer<typeof dbRowSchema>;

function isJson(value: unknown): boolean {
  if (value === null || typeof value === "string" || typeof value === "boolean") return true;
  if (typeof value === "number") return Number.isFinite(value);
  if (Array.isArray(value)) return value.every(isJson);
  return z.core.util.isPlainObject(value) && Object.values(value).every(isJson);
}

/** The values of the columns that identify a row. */
export const dbRowKeySchema = dbRowSchema;
export type DbRowKey = DbRow;
export const dbRowValuesSchema = dbRowSchema;
export type DbRowValues = DbRow;

export const dbRowsResultSchema = z.object({
  columns: z.array(z.string()),
  /** Present when the engine counts the matches anyway. */
  total: z.int().optional(),
  rows: z.array(dbRowSchema),
  page: z.int(),
  pageSize: z.int(),
  hasMore: z.boolean(),
  truncatedCells: z.boolean(),
  elapsedMs: z.number(),
});
export type DbRowsResult = z.infer<typeof dbRowsResultSchema>;

/** Why there is no answer. */
export const dbBrowserProblemSchema = z.discriminatedUnion("status", [
  /** The sandbox is waking: ask again in a moment. */
  z.object({ status: z.literal("reviving") }),
  z.object({ status: z.literal("not-materialized") }),
  z.object({ status: z.literal("service-stopped"), service: z.string() }),
  z.object({ status: z.literal("engine-error"), message: z.string() }),
]);
export type DbBrowserProblem = z.infer<typeof dbBrowserProblemSchema>;

/** The values with which an edit began: what others changed since is not written over. */
const before = dbRowValuesSchema.optional();
export const dbRowOpSchema = z.discriminatedUnion("op", [
  z.object({ op: z.literal("update"), key: dbRowKeySchema, patch: dbRowValuesSchema, before }),
  z.object({ op: z.literal("delete"), key: dbRowKeySchema }),
  /** Columns that are left out take the engine's default. */
  z.object({ op: z.literal("insert"), values: dbRowValuesSchema }),
  /** The whole document; for an SQL engine an update of the given columns. */
  z.object({ op: z.literal("replace"), key: dbRowKeySchema, values: dbRowValuesSchema, before }),
]);
export type DbRowOp = z.infer<typeof dbRowOpSchema>;

const editedRow = z.object({ key: dbRowKeySchema, row: dbRowSchema });

/** What the edits left in the table, each list in the order of the edits. */
export const dbMutateResultSchema = z.object({
  updated: z.array(editedRow),
  deleted: z.array(dbRowKeySchema),
  inserted: z.array(dbRowSchema),
  replaced: z.array(editedRow).optional(),
  elapsedMs: z.number(),
});
export type DbMutateResult = z.infer<typeof dbMutateResultSchema>;

/** "dryRun" shows what the statement would do, and changes nothing. */
export const dbConsoleModeSchema = z.enum(["dryRun", "run"]);
export type DbConsoleMode = z.infer<typeof dbConsoleModeSchema>;

export const dbConsoleInputSchema = z.object({
  text: z.string().min(1).max(DB_CONSOLE_MAX_CHARS),
  mode: dbConsoleModeSchema,
});

export const dbConsoleResultSchema = z.discriminatedUnion("kind", [
  z.object({
    kind: z.literal("rows"),
    columns: z.array(z.string()),
    rows: z.array(dbRowSchema),
    hasMore: z.boolean(),
    truncatedCells: z.boolean(),
    total: z.int().optional(),
    elapsedMs: z.number(),
  }),
  z.object({
    kind: z.literal("affected"),
    count: z.int(),
    /** False after a dry run: the count is what the statement would touch. */
    committed: z.boolean(),
    /** The engine's own word for what it did: "UPDATE 37". */
    tag: z.string().optional(),
    elapsedMs: z.number(),
  }),
  z.object({ kind: z.literal("raw"), text: z.string(), elapsedMs: z.number() }),
]);
export type DbConsoleResult = z.infer<typeof dbConsoleResultSchema>;
