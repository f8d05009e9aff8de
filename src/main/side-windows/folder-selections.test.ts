/*
 * Checks how long choices of folders last, how many are held and when one counts as reviewed, with
 * a clock set by hand where time matters.
 */
import { expect, test } from "vitest";
import { FolderSelections } from "./folder-selections.ts";

/**
 * The inode is 2^64 - 1, more than a number can hold exactly, so it is a string.
 */
const identity = { device: "1", inode: "18446744073709551615" };

test("a choice is remembered for 15 minutes, and reading it does not renew it", () => {
  let now = 0;
  const selections = new FolderSelections({ now: () => now });
  const id = selections.remember("/work");
  // An age of exactly 900,000 ms still counts; one more is too old, even when an identity is
  // given.
  now = 900_000;
  expect(selections.get(id)).toBe("/work");
  now += 1;
  expect(selections.get(id)).toBeNull();
  expect(selections.reviewed(id, identity)).toBeNull();
});

test("the seventeenth choice drops the first", () => {
  const selections = new FolderSelections();
  const ids = Array.from({ length: 17 }, (_, index) => selections.remember(`/${index}`));
  // After the slice the index starts at 0 again, so the expected paths run from /1 to /16.
  expect(ids.map((id) => selections.get(id))).toEqual([null, ...ids.slice(1).map((_, index) => `/${index + 1}`)]);
});

test("a choice counts as reviewed once its folder's identity is recorded", () => {
  const selections = new FolderSelections();
  const id = selections.remember("/work");
  expect(selections.reviewed(id)).toBeNull();
  selections.reviewed(id, identity);
  expect(selections.reviewed(id)).toEqual({ path: "/work", identity });
  selections.forget(id);
  expect(selections.get(id)).toBeNull();
});
