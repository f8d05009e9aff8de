/*
 * Decides from a table's description whether its rows can be ordered by one column, and words the
 * refusal for the person. Each engine has its own test, and an engine without a case is taken to
 * sort by any column.
 */
import { mappingTargets } from "#lib/db-browser/adapters/elastic-query.ts";
import type { DbEngineKind, DbTableDescription } from "#shared/db-browser/types.ts";

/** Their values have no order. */
const POSTGRES_TYPES = /^(?:json|xml|point|line|lseg|box|path|polygon|circle)(?:\[\])?$/;

/** Why an engine can't sort by a column; null where it can. */
export function unsortable(
  engine: DbEngineKind,
  { columns, mapping }: DbTableDescription,
  column: string,
): string | null {
  const described = columns.find(({ name }) => name === column);
  switch (engine) {
    case "redis":
      return column === "key" ? null : "Redis can sort keys only by their names.";
    case "mongodb":
      return described ? null : `These documents can’t be sorted by ${column}: the newest of them don’t have it.`;
    case "postgres":
      // The pattern covers the whole type name, so `json` and `json[]` are refused while `jsonb`
      // passes. It can match only when the column was found, which is what makes `described!`
      // hold.
      return POSTGRES_TYPES.test(described?.type ?? "") ? `Values of the type ${described!.type} have no order.` : null;
    case "elasticsearch":
    case "opensearch": {
      const field = mappingTargets(mapping).get(column);
      const isText = field?.type === "text" && field.keywordField === undefined;
      // Text passes only with a keyword field beside it. A column of another type passes when the
      // mapping or the description knows it.
      return isText || !(field ?? described) ? `The index keeps no order for ${column}.` : null;
    }
    default:
      return null;
  }
}
