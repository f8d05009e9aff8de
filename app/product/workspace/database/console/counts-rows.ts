import type { DbEngineKind } from "#shared/db-browser/types.ts";
import { isSqlEngine } from "../catalog/engine-words.ts";

const COMMENTS = /--.*|#.*|\/\*[\s\S]*?\*\//g;

/** Whether an engine counts what a write touches. Of `truncate` and the like an SQL engine says 0, whatever they empty. */
export const countsRows = (engine: DbEngineKind, statement: string): boolean =>
  !isSqlEngine(engine) || /^\s*(?:insert|update|delete|merge|replace|with)\b/i.test(statement.replace(COMMENTS, ""));

/** A rollback gives back no number that these engines counted up for a new row. */
export const usesUpIds = (engine: DbEngineKind, statement: string): boolean =>
  ["postgres", "mysql"].includes(engine) && /\b(?:insert|replace|merge)\b/i.test(statement.replace(COMMENTS, ""));
