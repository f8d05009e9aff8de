import type {
  DbCell,
  DbColumn,
  DbRow,
  DbRowIdentity,
  DbRowKey,
  DbRowOp,
  DbRowValues,
  DbTableDescription,
} from "#shared/db-browser/types.ts";
import { DbQueryError } from "../query-error.ts";
import type { ParsedMutateResult } from "./types.ts";
import { ROWID_COLUMN } from "./types.ts";

/** What the edits of one request are checked against before any statement is written. */
export interface MutatePlan {
  identity: DbRowIdentity;
  identitySet: ReadonlySet<string>;
  columns: ReadonlyMap<string, DbColumn>;
}

export interface IdentityTerm {
  name: string;
  value: DbCell;
  /** Absent for a rowid, which is no described column. */
  column?: DbColumn;
}

export interface ColumnEntry {
  column: DbColumn;
  value: DbCell;
}

export function mutatePlan({ identity, columns }: DbTableDescription): MutatePlan {
  if (!identity || identity.kind === "none" || identity.columns.length === 0) {
    throw new DbQueryError("This table has no row identity, so its rows cannot be edited.");
  }
  return {
    identity,
    identitySet: new Set(identity.columns),
    columns: new Map(columns.map((column) => [column.name, column])),
  };
}

function knownColumn(plan: MutatePlan, name: string): DbColumn {
  const column = plan.columns.get(name);
  if (!column) throw new DbQueryError(`Unknown column: ${JSON.stringify(name)}`);
  return column;
}

/** The values that address one row, in the order of the identity's columns. */
export function identityTerms(plan: MutatePlan, key: DbRowKey): IdentityTerm[] {
  const expected = plan.identity.columns;
  const given = Object.keys(key);
  if (given.length !== expected.length || !expected.every((name) => Object.hasOwn(key, name))) {
    throw new DbQueryError(`A row must be addressed by exactly ${names(expected)}; got ${names(given)}.`);
  }
  return expected.map((name) => {
    const value = key[name];
    if (value === null || value === undefined) {
      throw new DbQueryError(`The row identity value for ${JSON.stringify(name)} is missing.`);
    }
    if (plan.identity.kind === "rowid") return { name, value };
    return {
      name,
      value,
      column: knownColumn(plan, name),
    };
  });
}

/** What an update writes, in the order in which it was given. */
export function patchEntries(plan: MutatePlan, patch: DbRowValues): ColumnEntry[] {
  const entries = Object.entries(patch).map(([name, value]) => {
    if (isIdentity(plan, name)) throw identityEdited(name);
    return { column: knownColumn(plan, name), value };
  });
  if (entries.length === 0) throw new DbQueryError("An update needs at least one changed column.");
  return entries;
}

/** A replace may repeat the row's identity, but not change it. */
export function replaceEntries(plan: MutatePlan, key: DbRowKey, values: DbRowValues): ColumnEntry[] {
  const patch = Object.entries(values).filter(([name, value]) => {
    if (!isIdentity(plan, name)) return true;
    if (!sameIdentityValue(value, key[name])) throw identityEdited(name);
    return false;
  });
  return patchEntries(plan, Object.fromEntries(patch));
}

/** Nothing given is a row of defaults. */
export function insertEntries(plan: MutatePlan, values: DbRowValues): ColumnEntry[] {
  return Object.entries(values).map(([name, value]) => ({ column: knownColumn(plan, name), value }));
}

/** The result of an engine that did all the edits: for each, by its place in the request, the rows read back. */
export function assembleMutateResult(
  ops: readonly DbRowOp[],
  rowsByOp: ReadonlyMap<number, readonly DbRow[]>,
): ParsedMutateResult {
  const result: ParsedMutateResult = {
    updated: [],
    deleted: [],
    inserted: [],
  };
  for (const [index, op] of ops.entries()) {
    const row = rowsByOp.get(index)?.[0] ?? {};
    if (op.op === "update") result.updated.push({ key: op.key, row });
    else if (op.op === "delete") result.deleted.push(op.key);
    else if (op.op === "insert") result.inserted.push(row);
    else {
      result.replaced ??= [];
      result.replaced.push({ key: op.key, row });
    }
  }
  return result;
}

function names(list: readonly string[]): string {
  return list.length === 0 ? "nothing" : list.map((name) => JSON.stringify(name)).join(", ");
}

function isIdentity(plan: MutatePlan, name: string): boolean {
  return plan.identitySet.has(name) || name === ROWID_COLUMN;
}

function identityEdited(name: string): DbQueryError {
  return new DbQueryError(
    `The row identity can't be edited in place: ${JSON.stringify(name)}. Delete the row and insert a new one instead.`,
  );
}

/** The number 5 and the text "5" are the same. */
export function sameIdentityValue(a: DbCell | undefined, b: DbCell | undefined): boolean {
  if (a === b) return true;
  if (a === null || a === undefined || b === null || b === undefined) return false;
  if (typeof a === "object" || typeof b === "object") return JSON.stringify(a) === JSON.stringify(b);
  return String(a) === String(b);
}
