/*
 * Reads from information_schema what one table or view is made of, and builds its description from
 * the answer. The SQL half sends five queries, and each row they print is a JSON object tagged
 * with its part. The other half takes all those objects in one flat list and picks them apart by
 * the tag, so the queries can share one output. Within a tag the order of rows counts: it becomes
 * the order of the columns and of the key. Nothing checks the parsed JSON, so the field names in
 * the SQL and in the type must change together.
 */
import type { DbColumn, DbTableDescription } from "#shared/db-browser/types.ts";
import { mysqlQuoteLiteral } from "./mysql-values.ts";
import { AUTO_INCREMENT } from "./types.ts";

/**
 * Values stand here as the server gives them: `nullable` is its YES or NO, and `unique` the 1 or 0
 * of a comparison. `undoes` is null where no engine matches, as for a view.
 */
type Part =
  | { part: "table"; kind: string; engine: string | null; undoes: string | null }
  | { part: "column"; name: string; type: string; nullable: string; default: string | null; extra: string | null }
  | { part: "primaryKey"; name: string }
  | { part: "foreignKey"; column: string; refTable: string; refColumn: string }
  | { part: "index"; name: string; columns: string; unique: number };

export function mysqlDescribeSql(name: string): string {
  // With no database selected DATABASE() is NULL, the condition holds for no row, and all five
  // queries print nothing.
  const here = `TABLE_SCHEMA = DATABASE() AND TABLE_NAME = ${mysqlQuoteLiteral(name)}`;
  // A foreign key over several columns is left out by HAVING COUNT(*) = 1, as a column can refer
  // to one column only. For the keys that stay, MAX just takes the value of the single row in the
  // group.
  return `SELECT JSON_OBJECT('part', 'table', 'kind', TABLE_TYPE, 'engine', ENGINE, 'undoes',
  (SELECT TRANSACTIONS FROM information_schema.ENGINES e WHERE e.ENGINE = t.ENGINE))
FROM information_schema.TABLES t WHERE ${here};
SELECT JSON_OBJECT('part', 'column', 'name', COLUMN_NAME, 'type', COLUMN_TYPE, 'nullable', IS_NULLABLE,
  'default', COLUMN_DEFAULT, 'extra', EXTRA)
FROM information_schema.COLUMNS WHERE ${here} ORDER BY ORDINAL_POSITION;
SELECT JSON_OBJECT('part', 'primaryKey', 'name', COLUMN_NAME)
FROM information_schema.KEY_COLUMN_USAGE WHERE ${here} AND CONSTRAINT_NAME = 'PRIMARY' ORDER BY ORDINAL_POSITION;
SELECT JSON_OBJECT('part', 'foreignKey', 'column', MAX(COLUMN_NAME), 'refTable', MAX(REFERENCED_TABLE_NAME),
  'refColumn', MAX(REFERENCED_COLUMN_NAME))
FROM information_schema.KEY_COLUMN_USAGE WHERE ${here} AND REFERENCED_TABLE_NAME IS NOT NULL
GROUP BY CONSTRAINT_NAME HAVING COUNT(*) = 1 ORDER BY MAX(COLUMN_NAME);
SELECT JSON_OBJECT('part', 'index', 'name', INDEX_NAME,
  'columns', GROUP_CONCAT(COLUMN_NAME ORDER BY SEQ_IN_INDEX SEPARATOR ', '), 'unique', MAX(NON_UNIQUE) = 0)
FROM information_schema.STATISTICS WHERE ${here} GROUP BY INDEX_NAME ORDER BY INDEX_NAME;`;
}

export function mysqlDescription(name: string, parts: readonly Part[]): DbTableDescription {
  const all = <Name extends Part["part"]>(wanted: Name) =>
    parts.filter((part): part is Extract<Part, { part: Name }> => part.part === wanted);
  const [table] = all("table");
  const primaryKey = all("primaryKey").map((key) => key.name);
  const kind = table?.kind === "VIEW" ? "view" : "table";
  // A view gets no identity, and neither does a table without a primary key.
  const hasKey = kind === "table" && primaryKey.length > 0;
  return {
    table: { schema: null, name },
    kind,
    columns: all("column").map((column): DbColumn => {
      // The query sorts foreign keys by column alone. Where one column has several, the last one
      // printed is taken.
      const reference = all("foreignKey").findLast((key) => key.column === column.name);
      const enumValues = parseMysqlEnumValues(column.type);
      return {
        name: column.name,
        type: column.type,
        nullable: /^yes$/i.test(column.nullable),
        default: /\bauto_increment\b/i.test(column.extra ?? "") ? AUTO_INCREMENT : column.default,
        primaryKey: primaryKey.includes(column.name),
        references: reference ? { schema: null, table: reference.refTable, column: reference.refColumn } : null,
        ...(enumValues.length > 0 && { enumValues }),
      };
    }),
    primaryKey,
    indexes: all("index").map((index) => ({
      name: index.name,
      definition: `${index.name} (${index.columns})`,
      unique: Boolean(Number(index.unique)),
    })),
    identity: hasKey ? { kind: "primary-key", columns: primaryKey } : { kind: "none", columns: [] },
    ...(table?.undoes === "NO" && { settings: { engine: table.engine } }),
  };
}

/**
 * Any other character after a backslash stands for itself, so two backslashes give one.
 */
const ESCAPES: Record<string, string> = {
  n: "\n",
  r: "\r",
  t: "\t",
};

/** None for a type that is no enum. */
function parseMysqlEnumValues(type: string): string[] {
  // The greedy group runs to the last parenthesis, so a value may hold one itself. Another type
  // gives an empty list and thus no values.
  const list = /^enum\s*\((.*)\)$/is.exec(type.trim())?.[1] ?? "";
  // From enum('guest','it''s') the first pattern takes guest and it''s without their outer quotes;
  // the second turns the doubled quote into one, which gives it's. A doubled quote has no
  // `escaped` group, and that tells it from a backslash pair.
  return [...list.matchAll(/'((?:[^'\\]|\\.|'')*)'/gs)].map(([, value = ""]) =>
    value.replace(/''|\\(.)/gs, (_, escaped?: string) => (escaped ? (ESCAPES[escaped] ?? escaped) : "'")),
  );
}
