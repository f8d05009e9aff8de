/*
 * Checks the pure functions that compute a new tab selection from an old one. Both the starting
 * state and the expected one are written as short strings that read() parses, so a case shows
 * order, active tab and split at a glance.
 */
import { describe, expect, test } from "vitest";
import { closeTab, moveTab, normalizeTabSelection, placeTab, selectTab, type TabSelection } from "./tab-selection.ts";

/** `a b* c|d`: the tabs, the active one with a star, and after the space in brackets the split. */
function read(text: string): TabSelection {
  // For "a b* [b a]" the list is "a b*" and the sides are b and a. Without brackets the sides are
  // undefined and the split becomes null; without a star nothing is active.
  const [, list = "", left, right] = /^([^[]*?) ?(?:\[(\S+) (\S+)\])?$/.exec(text)!;
  const words = list.split(" ").filter(Boolean);
  const active = words.find((word) => word.endsWith("*"))?.slice(0, -1) ?? null;
  return { tabs: words.map((word) => word.replace("*", "")), active, split: left && right ? [left, right] : null };
}

test.each([
  ["nothing stored", null, ""],
  ["no object", "tabs", ""],
  ["repeated tabs and foreign values", { tabs: ["a", 1, "b", "a"], active: "b", split: null }, "a b*"],
  ["an active thread without a tab", { tabs: ["a"], active: "x", split: ["a", "x"] }, "a"],
  ["a split of one", { tabs: ["a", "b"], active: "a", split: ["a"] }, "a* b"],
  ["a split of the same twice", { tabs: ["a", "b"], active: "a", split: ["a", "a"] }, "a* b"],
  ["a split without the active tab", { tabs: ["a", "b", "c"], active: "a", split: ["b", "c"] }, "a* b c"],
  ["a sound split", { tabs: ["a", "b"], active: "b", split: ["b", "a"] }, "a b* [b a]"],
])("%s reads as tabs", (_, stored, expected) => {
  expect(normalizeTabSelection(stored)).toEqual(read(expected));
});

test("tabs whose threads are gone close, also the active one of a split", () => {
  const stored = { tabs: ["a", "b", "c"], active: "a", split: ["a", "c"] };
  // Allowed ids only take tabs away: z is not added. Closing a hands over to c, the other pane,
  // and not to b, the next in the strip.
  expect(normalizeTabSelection(stored, ["b", "c", "z"])).toEqual(read("b c*"));
});

describe("turning to a thread", () => {
  test.each([
    ["a* b", "b", "a b*"],
    ["a* b", "c", "a b c*"],
    ["a* b [a b]", "b", "a b* [a b]"],
    // In a split the thread comes where the person is.
    ["a b* c [a b]", "c", "a b c* [a c]"],
  ])("%s, then %s", (before, id, after) => expect(selectTab(read(before), id)).toEqual(read(after)));
});

describe("closing a tab", () => {
  test.each([
    ["a b* c", "b", "a c*"],
    ["a b c*", "c", "a b*"],
    ["a* b", "b", "a*"],
    ["a*", "a", ""],
    ["a* b c [a c]", "a", "b c*"],
    ["a* b c [a c]", "c", "a* b"],
    ["a* b c [a c]", "b", "a* c [a c]"],
    ["a*", "x", "a*"],
  ])("%s without %s", (before, id, after) => expect(closeTab(read(before), id)).toEqual(read(after)));
});

// The index counts in the strip without the moved tab and is clamped to 0 through 2, so 99 puts a
// last.
test.each([
  ["a", 2, "b c a"],
  ["a", 99, "b c a"],
  ["c", -1, "c a b"],
  ["b", 1, "a b c"],
  ["x", 0, "a b c"],
])("%s moves to %i", (id, index, after) => expect(moveTab(read("a b c"), id, index)).toEqual(read(after)));

// Without a split the active tab counts as both sides. No split arises when the thread would stand
// beside itself or when nothing is active, as in the last two cases.
describe("placing a thread on a side", () => {
  test.each([
    ["a* b", "b", "left", "a b* [b a]"],
    ["a* b", "c", "right", "a b c* [a c]"],
    ["a* b c [a b]", "c", "left", "a b c* [c b]"],
    ["a* b c [a b]", "a", "right", "a* b c [b a]"],
    ["a* b [a b]", "b", "right", "a b* [a b]"],
    ["a* b", "a", "left", "a* b"],
    ["a b", "b", "left", "a b*"],
  ] as const)("%s, %s on the %s", (before, id, side, after) => {
    expect(placeTab(read(before), id, side)).toEqual(read(after));
  });
});
