import { REDIS_MAX_KEYS } from "#lib/db-browser/adapters/redis-client.ts";
import type { DbCatalogEntry, DbTableDescription, DbTableKind } from "#shared/db-browser/types.ts";

export type CatalogGroup = { readonly id: string; readonly label: string; readonly entries: readonly DbCatalogEntry[] };

/** What stands apart from the tables, in this order. */
const FURTHER: readonly { id: string; label: string; kinds: readonly DbTableKind[] }[] = [
  { id: "collections", label: "Collections", kinds: ["collection"] },
  { id: "indexes", label: "Indexes", kinds: ["index"] },
  { id: "aliases", label: "Aliases", kinds: ["alias"] },
  { id: "keyspaces", label: "Keyspaces", kinds: ["keyspace"] },
  { id: "views", label: "Views", kinds: ["view", "materialized_view"] },
];

/** The entries whose names hold the text, as the rail lists them: the tables of each schema, then everything else. */
export function groupCatalog(entries: readonly DbCatalogEntry[], search: string): CatalogGroup[] {
  const text = search.trim().toLowerCase();
  const matching = entries.filter(({ name }) => name.toLowerCase().includes(text));
  const isFurther = ({ kind }: DbCatalogEntry) => FURTHER.some(({ kinds }) => kinds.includes(kind));
  const schemas = Map.groupBy(
    matching.filter((entry) => !isFurther(entry)),
    ({ schema }) => schema ?? "",
  );
  const tables = [...schemas]
    .sort(([a], [b]) => a.localeCompare(b))
    .map(([schema, members]) => ({
      id: `tables:${schema}`,
      label: schema ? `Tables · ${schema}` : "Tables",
      entries: members,
    }));
  const further = FURTHER.map(({ id, label, kinds }) => ({
    id,
    label,
    entries: matching.filter(({ kind }) => kinds.includes(kind)),
  }));
  return [...tables, ...further.filter((group) => group.entries.length > 0)];
}

const short = new Intl.NumberFormat("en", { notation: "compact", maximumFractionDigits: 1 });
const whole = new Intl.NumberFormat("en");

/** "48.2k"; empty when the engine has no estimate. */
function estimateText(rows: number | null | undefined): string {
  if (typeof rows !== "number" || !Number.isFinite(rows) || rows < 0) return "";
  return short.format(Math.round(rows)).replace("K", "k");
}

const keyCount = (keys: number): string => `${keys === REDIS_MAX_KEYS ? "more than " : ""}${whole.format(keys)}`;

/** What the rail says of an entry: keys are counted, rows estimated. */
export const entryEstimate = ({ kind, estimatedRows }: DbCatalogEntry): string =>
  kind === "keyspace" && estimatedRows !== null ? keyCount(estimatedRows) : estimateText(estimatedRows);

/** What stands beside a table's name. */
export function catalogEntryMeta(entry: DbCatalogEntry | null | undefined): string {
  if (!entry) return "";
  const { kind, estimatedRows } = entry;
  const estimate = estimateText(estimatedRows);
  switch (kind) {
    case "alias":
      return "alias";
    case "keyspace":
      return Number.isFinite(estimatedRows) ? `${keyCount(estimatedRows!)} keys` : "";
    case "index":
    case "collection":
      return estimate && `${estimate} docs`;
    case "view":
    case "materialized_view":
      return "view";
    case "table":
      return estimate && `${estimate} rows`;
  }
}

/** An index beside its name: how many documents, in how many parts, and how it is. */
export function indexMeta(entry: DbCatalogEntry, settings: DbTableDescription["settings"]): string {
  const count = (name: string, one: string, many: string) => {
    const value = settings?.[name];
    return value === undefined ? "" : `${value} ${String(value) === "1" ? one : many}`;
  };
  return [
    catalogEntryMeta(entry),
    count("number_of_shards", "shard", "shards"),
    count("number_of_replicas", "replica", "replicas"),
    entry.health ?? "",
  ]
    .filter(Boolean)
    .join(" · ");
}
