import type { DbEngineKind } from "#shared/db-browser/types.ts";

export type TableView = "data" | "structure" | "indexes" | "mapping" | "settings";

export type EngineWords = {
  readonly name: string;
  /** What it calls a table, and several. */
  readonly singular: string;
  readonly plural: string;
  /** What it calls a row, and several. */
  readonly row: string;
  readonly rows: string;
  /** On the button that adds one. */
  readonly addLabel: string;
  /** The views of a table, in their order. */
  readonly tabs: readonly { readonly id: TableView; readonly label: string }[];
  /** Its rows are documents, which can be edited as a whole. */
  readonly isDocuments: boolean;
};

const DATA = { id: "data", label: "Data" } as const;
const INDEXES = { id: "indexes", label: "Indexes" } as const;

const sql = (name: string): EngineWords => ({
  name,
  singular: "table",
  plural: "tables",
  row: "row",
  rows: "rows",
  addLabel: "Row",
  tabs: [DATA, { id: "structure", label: "Structure" }, INDEXES],
  isDocuments: false,
});
const search = (name: string): EngineWords => ({
  name,
  singular: "index",
  plural: "indexes",
  row: "document",
  rows: "documents",
  addLabel: "Doc",
  tabs: [DATA, { id: "mapping", label: "Mapping" }, { id: "settings", label: "Settings" }],
  isDocuments: true,
});

const ENGINES: Record<DbEngineKind, EngineWords> = {
  postgres: sql("PostgreSQL"),
  sqlite: sql("SQLite"),
  mysql: sql("MySQL"),
  elasticsearch: search("Elasticsearch"),
  opensearch: search("OpenSearch"),
  mongodb: {
    name: "MongoDB",
    singular: "collection",
    plural: "collections",
    row: "document",
    rows: "documents",
    addLabel: "Doc",
    tabs: [DATA, { id: "mapping", label: "Fields" }, INDEXES],
    isDocuments: true,
  },
  redis: {
    name: "Redis",
    singular: "keyspace",
    plural: "keyspaces",
    row: "key",
    rows: "keys",
    addLabel: "Key",
    tabs: [DATA],
    isDocuments: false,
  },
};

const SQL_ENGINES: readonly DbEngineKind[] = ["postgres", "mysql", "sqlite"];
/** It speaks SQL, and changes all or nothing. */
export const isSqlEngine = (kind: DbEngineKind): boolean => SQL_ENGINES.includes(kind);

/** The words in which each engine speaks of what it holds. */
export const engineWords = (kind: DbEngineKind): EngineWords => ENGINES[kind];
