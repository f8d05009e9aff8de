import type { DbColumn } from "#shared/db-browser/types.ts";

/** A field of documents as a column. What is known of a field says what it means, never that a document must have it. */
export function documentField(name: string, type: string): DbColumn {
  return {
    name,
    type,
    nullable: true,
    default: null,
    primaryKey: false,
    references: null,
  };
}
