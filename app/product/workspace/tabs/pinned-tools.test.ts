import { expect, test } from "vitest";
import { usePinnedTools } from "./pinned-tools.ts";

test("of the tools that the window has, one stays pinned", () => {
  const { pinnedTools, togglePin } = usePinnedTools();
  for (const tool of ["changes", "preview", "files"] as const) togglePin(tool);
  expect(pinnedTools.value).toEqual(["files"]);
});
