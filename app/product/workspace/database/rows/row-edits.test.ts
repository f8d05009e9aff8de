/*
 * Checks that useRowEdits lets a column be edited that the description does not list, taking its
 * type from the values in the loaded rows.
 */
import { expect, test } from "vitest";
import { ref } from "vue";
import type { DbRowsResult, DbTableDescription } from "#shared/db-browser/types.ts";
import { NO_EDITS } from "./edit-state.ts";
import { useRowEdits } from "./row-edits.ts";

test("a field that the described documents lack is edited as its values are", () => {
  const description: DbTableDescription = {
    table: { schema: null, name: "hats" },
    kind: "collection",
    columns: [],
    primaryKey: ["_id"],
    indexes: [],
    identity: { kind: "document-id", columns: ["_id"] },
  };
  const rows = [{ _id: "a", old: 5 }, { _id: "b" }];
  const state = ref(NO_EDITS);
  const edits = useRowEdits({
    description: ref(description),
    result: ref({ columns: ["_id", "old"], rows, truncatedCells: false } as unknown as DbRowsResult),
    columns: ref(["_id", "old"]),
    state,
    locked: ref(false),
  });
  edits.startEdit({ rowKey: '["b"]' }, "old");
  edits.commitEdit("6");
  // Row b has no old, but row a holds the number 5 there, so the text 6 is staged as a number.
  expect([...state.value.dirty]).toEqual([['["b"]', { old: 6 }]]);
});
