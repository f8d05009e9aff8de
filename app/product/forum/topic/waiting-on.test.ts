/*
 * Checks that `mergeWaiting` keeps one entry for each bot and person.
 */
import { expect, test } from "vitest";
import { mergeWaiting, type WaitingOn } from "./waiting-on.ts";

test("each bot and each person is waited for once, and shown at work when it is", () => {
  const entry = (id: string, who: Partial<WaitingOn>): WaitingOn => ({
    id,
    kind: "human",
    botSlug: null,
    userId: null,
    working: false,
    ...who,
  });
  // Entry 3 is working and replaces 1, but keeps its place in the map, ahead of 2. Entries 4 and 6
  // have no user id, so they cannot be merged; 7 adds nothing to 5.
  const entries = [
    entry("1", { kind: "bot", botSlug: "writer" }),
    entry("2", { kind: "bot", botSlug: "designer" }),
    entry("3", { kind: "bot", botSlug: "writer", working: true }),
    entry("4", {}),
    entry("5", { userId: "ada" }),
    entry("6", {}),
    entry("7", { userId: "ada" }),
  ];
  const ids = (kind: WaitingOn["kind"]) => mergeWaiting(entries, kind).map(({ id }) => id);
  expect([ids("bot"), ids("human")]).toEqual([
    ["3", "2"],
    ["4", "5", "6"],
  ]);
});
