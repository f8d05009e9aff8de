/*
 * Follows unsaved edits from their staged state to the operations of a save, and back to what is
 * left after some of them were applied. The tests share one set of rows and edits, in which rows 2
 * and 4 each carry two kinds of edit at once.
 */
import { expect, test } from "vitest";
import type { DbRowIdentity } from "#shared/db-browser/types.ts";
import {
  buildMutationOps,
  dropAppliedEdits,
  dropEdit,
  type EditState,
  mutationSummary,
  NO_EDITS,
  rowAsBegun,
  rowKey,
} from "./edit-state.ts";

const identity: DbRowIdentity = { kind: "primary-key", columns: ["id"] };
const rows = [1, 2, 3, 4].map((id) => ({ id, name: "felt" }));
const key = (id: number) => rowKey({ id }, identity);
/**
 * Row 3 is put in before row 1 so that the result shows the order of the rows, not of the map.
 */
const edits: EditState = {
  dirty: new Map([
    [key(3), { name: "wool" }],
    [key(1), { name: "silk" }],
    [key(2), { name: "gone with its row" }],
    [key(4), { name: "gone with the replacement" }],
  ]),
  replacements: new Map([[key(4), { name: "linen" }]]),
  drafts: [
    { id: "a", values: { name: "straw" } },
    { id: "b", values: {} },
  ],
  deletes: new Set([key(2)]),
};

test("each row is saved by one operation, and new rows come last", () => {
  const ops = buildMutationOps(edits, rows, identity);
  expect(ops).toEqual([
    { op: "update", key: { id: 1 }, patch: { name: "silk" } },
    { op: "update", key: { id: 3 }, patch: { name: "wool" } },
    { op: "replace", key: { id: 4 }, values: { name: "linen" } },
    { op: "delete", key: { id: 2 } },
    { op: "insert", values: { name: "straw" } },
    { op: "insert", values: {} },
  ]);
  // Without an identity no loaded row can be addressed, so just the two inserts from index 4 on
  // remain.
  expect(buildMutationOps(edits, rows, { kind: "none", columns: [] })).toEqual(ops.slice(4));

  const left = dropAppliedEdits(edits, ops, 5, identity);
  // The delete of row 2 and the replacement of row 4 clear only their own collections, so the
  // dirty cells of both stay.
  expect([...left.dirty.keys()]).toEqual([key(2), key(4)]);
  expect([left.replacements.size, left.deletes.size, left.drafts]).toEqual([0, 0, [edits.drafts[1]]]);
  expect(dropAppliedEdits(edits, ops, 0, identity)).toEqual(edits);
  // Operation 5 is the second insert: the first stands at 4, so 5 - 4 = 1 removes draft b.
  expect(dropEdit(edits, ops, 5, identity).drafts).toEqual([edits.drafts[0]]);
});

test("a save tells with what each edit began, whatever was read since", () => {
  const staged = {
    ...NO_EDITS,
    dirty: new Map([[key(1), { tags: ["a"] }]]),
    rows: new Map([[key(1), { id: 1, tags: [] }]]),
  };
  // The staged edit touched tags, so its old value wins, while name comes from the newer read.
  const begun = rowAsBegun(key(1), { id: 1, tags: ["b"], name: "new" }, staged)!;
  expect(begun).toEqual({ id: 1, tags: [], name: "new" });
  const dirty = new Map([[key(1), { tags: ["a"], name: "silk" }]]);
  // An update's before holds just the patched columns, so id is not in it.
  expect(buildMutationOps({ ...NO_EDITS, dirty }, rows, identity, new Map([[key(1), begun]]))).toEqual([
    { op: "update", key: { id: 1 }, patch: { tags: ["a"], name: "silk" }, before: { tags: [], name: "new" } },
  ]);
});

test("a save is told by what it did", () => {
  const edited = { key: { id: 1 }, row: {} };
  const result = { updated: [edited, edited], deleted: [{ id: 2 }], inserted: [] };
  expect(mutationSummary(result, "users")).toBe("Updated 2, deleted 1 in users");
  expect(mutationSummary({ updated: [], deleted: [], inserted: [] }, "users")).toBe("No changes in users");
});
