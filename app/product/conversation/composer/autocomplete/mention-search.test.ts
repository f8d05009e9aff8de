/*
 * Checks that a text finds its addressee only by a whole handle at its very start, against stubbed
 * lookups.
 */
import { expect, test } from "vitest";
import { findAddressee } from "./mention-search.ts";

test.each([
  ["@researcher Is felt warm?", "researcher"],
  ["@deep", "deep"],
  ["@research Is felt warm?", undefined],
  ["Ask @researcher", undefined],
])("%s asks %s", async (text, handle) => {
  const model = { engineId: "codex:deep", handle: "deep", name: "Deep", costLabel: null, provider: "Codex" };
  const found = await findAddressee(
    {
      people: async () => ({ targets: [], bots: [{ handle: "researcher", slug: "researcher", name: "Researcher" }] }),
      models: async () => [{ ...model, display: "Deep", insert: "deep", searchFields: [] }],
    },
    text,
  );
  expect(found?.handle).toBe(handle);
});
