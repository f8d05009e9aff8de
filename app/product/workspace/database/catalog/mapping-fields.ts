/*
 * Flattens a nested mapping into lines that carry their depth, and words two small texts about
 * settings and sampled columns.
 */
import type { DbTableDescription } from "#shared/db-browser/types.ts";

export type MappingField = {
  readonly path: string;
  readonly name: string;
  readonly type: string;
  readonly depth: number;
  readonly hasFields: boolean;
};

/**
 * Hides TypeScript's built-in Record within this module.
 */
type Record = { readonly [name: string]: unknown };
/**
 * Anything but a plain object becomes an empty one, so odd input yields no lines and doesn't
 * throw.
 */
const recordOf = (value: unknown): Record =>
  typeof value === "object" && value !== null && !Array.isArray(value) ? (value as Record) : {};

/** The fields of a mapping as lines: each before those that it holds, further forms of a field among these. */
export function mappingFields(mapping: unknown): MappingField[] {
  const lines: MappingField[] = [];
  const read = (fields: Record, before: string, depth: number): void => {
    for (const [name, value] of Object.entries(fields)) {
      const field = recordOf(value);
      // Where both hold the same name, the one from "fields" wins.
      const inner = { ...recordOf(field["properties"]), ...recordOf(field["fields"]) };
      const hasFields = Object.keys(inner).length > 0;
      const path = before + name;
      // Pushed before its inner fields are read, so "title" at depth 0 comes before "title.raw" at
      // depth 1.
      lines.push({ path, name, type: String(field["type"] ?? "object"), depth, hasFields });
      read(inner, `${path}.`, depth + 1);
    }
  };
  const root = recordOf(mapping);
  read(recordOf(recordOf(root["mappings"])["properties"] ?? root["properties"]), "", 0);
  return lines;
}

export const settingText = (value: unknown): string => (typeof value === "string" ? value : JSON.stringify(value));

/** Columns that were read from a few documents can miss others. */
export function samplingNote(description: DbTableDescription): string {
  // Undefined means that nothing was sampled; a count of 0 still gives the note.
  const { inferredFromSample: count, kind } = description;
  if (count === undefined) return "";
  const what = kind === "keyspace" ? ["key", "keys"] : ["document", "documents"];
  return `Read from ${count} ${count === 1 ? what[0] : what[1]}: others may have further fields.`;
}
