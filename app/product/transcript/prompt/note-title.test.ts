/*
 * Checks that a title appears only when the note says more than it. The dot in `v1.2` ends no
 * sentence, as no space follows.
 */
import { expect, test } from "vitest";
import { commitGateHookMessage } from "#lib/agent-runs/commit-gate-text.ts";
import { noteTitle } from "./note-title.ts";

test.each([
  [commitGateHookMessage("no nylon", "pre-commit hook"), "Your commit was blocked by the pre-commit hook"],
  ["\n## Merge conflict\n\nMain moved on.", "Merge conflict"],
  ["Is v1.2 out? Look.", "Is v1.2 out?"],
  ["Go on", null],
  ["Go on.", null],
])("the note %o is about %o", (note, title) => {
  expect(noteTitle(note)).toBe(title);
});
