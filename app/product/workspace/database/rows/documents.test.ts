/*
 * Checks that dotted fields nest into a document and flatten back unchanged, and that text which
 * is no JSON object yields an error.
 */
import { expect, test } from "vitest";
import type { DbRowValues } from "#shared/db-browser/types.ts";
import { flattenFields, parseDocumentText, unflattenFields } from "./documents.ts";

// In the second case a holds 1, so a.b has nothing to nest in and keeps its dotted name.
test.each<[fields: DbRowValues, document: DbRowValues]>([
  [{ "x.y": 1, "x.z": 2 }, { x: { y: 1, z: 2 } }],
  [
    { a: 1, "a.b": 2 },
    { a: 1, "a.b": 2 },
  ],
  [
    { tags: ["a"], "at.home": {}, "at.work": null },
    { tags: ["a"], at: { home: {}, work: null } },
  ],
  [
    { "constructor.name": 1, "__proto__.x": 2 },
    { constructor: { name: 1 }, ["__proto__"]: { x: 2 } },
  ],
])("the fields %o are shown as one document, and come back as they were", (fields, document) => {
  const shown = unflattenFields(fields);
  // Comparing the JSON texts also checks the order of the fields.
  expect(JSON.stringify(shown)).toBe(JSON.stringify(document));
  // The original names are passed as whole, so the empty object in at.home stays one value.
  expect(flattenFields(JSON.parse(JSON.stringify(shown)), new Set(Object.keys(fields)))).toEqual(fields);
});

test.each([
  [" ", "A document can’t be empty — use {} for an empty one."],
  ["[]", "A document has to be a JSON object, not an array or a single value."],
  ["{a}", expect.stringMatching(/^Not valid JSON — ./)],
])("%o is no document", (text, error) => {
  expect(parseDocumentText(text)).toEqual({ error });
});
