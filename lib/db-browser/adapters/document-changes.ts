import type { DbRowValues } from "#shared/db-browser/types.ts";

/** What is told of a value that somebody else changed since the person began to edit it. */
export const CHANGED_MEANWHILE =
  "Somebody else has changed this value since. Discard your change to see the present one.";

/** What is told of a field that no dotted path leads to. */
export const POINT_IN_NAME = "A field of this document has a point in its name, so it can't be edited here.";

export interface DocumentChanges {
  set: DbRowValues;
  /** Fields that are gone, each with all that was in it. */
  unset: string[];
}

/** What the person changed of a document, by the cells that it had and has: everything else stays as it is by now. */
export function documentChanges(before: DbRowValues, values: DbRowValues): DocumentChanges {
  const isChanged = ([name, value]: [string, unknown]) =>
    !Object.hasOwn(before, name) || JSON.stringify(before[name]) !== JSON.stringify(value);
  const left = new Set(Object.keys(values).flatMap(pathsTo));
  const unset = Object.keys(before).flatMap((name) => {
    const paths = pathsTo(name);
    // A new value took the place of an object that held the field.
    const isCovered = paths.some((path) => Object.hasOwn(values, path));
    return isCovered ? [] : (paths.find((path) => !left.has(path)) ?? []);
  });
  return { set: Object.fromEntries(Object.entries(values).filter(isChanged)), unset: [...new Set(unset)] };
}

/** "a", "a.b" and "a.b.c" of "a.b.c". */
function pathsTo(name: string): string[] {
  const segments = name.split(".");
  return segments.map((_segment, at) => segments.slice(0, at + 1).join("."));
}
