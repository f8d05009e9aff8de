/*
 * Puts row filters into words and decides which columns and operators can be chosen, with a
 * narrower choice for Redis. One operator table feeds both the wording and the list of choices, so
 * its order is also the order of the choices.
 */
import type { DbEngineKind, DbFilterOp, DbRowFilter } from "#shared/db-browser/types.ts";

const OPERATORS: Record<DbFilterOp, string> = {
  contains: "contains",
  equals: "=",
  startsWith: "begins with",
  gt: ">",
  gte: "≥",
  lt: "<",
  lte: "≤",
  in: "is one of",
  isNull: "is NULL",
  notNull: "is not NULL",
};

export const needsValue = (op: DbFilterOp): boolean => op !== "isNull" && op !== "notNull";

/**
 * For the two NULL checks a value is left out even if the filter carries one.
 */
export const filterText = ({ column, op, value = "" }: DbRowFilter): string =>
  needsValue(op) ? `${column} ${OPERATORS[op]} ${value}` : `${column} ${OPERATORS[op]}`;

/** What the values of a column can be asked for. Of a Redis key only its name and its type can. */
export function operatorsOf(kind: DbEngineKind, column: string): { value: DbFilterOp; label: string }[] {
  const all = Object.entries(OPERATORS).map(([op, label]) => ({ value: op as DbFilterOp, label }));
  if (kind !== "redis") return all;
  // Any column other than key gets equals alone, not just type.
  const possible = column === "key" ? ["contains", "equals", "startsWith", "in"] : ["equals"];
  return all.filter(({ value }) => possible.includes(value));
}

export const filterableColumns = (kind: DbEngineKind, columns: readonly string[]): readonly string[] =>
  kind === "redis" ? columns.filter((column) => column === "key" || column === "type") : columns;
