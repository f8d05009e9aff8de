/*
 * Checks how loosely written references from agents become one folder, slug or revision id, and
 * which ones name nothing.
 */
import { expect, test } from "vitest";
import { normalizeArtifactDir, parseArtifactRevision, parseArtifactSlug } from "./references.ts";

// A bare name lands in the artifacts' folder, but a path with a slash must already start there:
// `docs/plan` gives null. The folder itself is refused too, as it names no single artifact.
test.each<[string | undefined, string | null]>([
  ["/workspace/.artifacts/plan/", ".artifacts/plan"],
  ["artifacts/plan", ".artifacts/plan"],
  [" plan ", ".artifacts/plan"],
  ["./plan", ".artifacts/plan"],
  ["/workspace/plan", ".artifacts/plan"],
  [".artifacts/plan/v2", ".artifacts/plan/v2"],
  ["docs/plan", null],
  ["/tmp/plan", null],
  [".artifacts", null],
  ["artifacts/", null],
  [".artifacts/my plan", null],
  ["../plan", null],
  ["", null],
  [undefined, null],
])("an agent that publishes from %j means %j", (dir, folder) => {
  expect(normalizeArtifactDir(dir)).toBe(folder);
});

test.each([
  [" ABC-123 ", "abc-123"],
  ["/a/abc-123", "abc-123"],
  ["tarn-local://app/a/ABC-123?revision=7", "abc-123"],
  ["abc 123", null],
  ["", null],
])("%j names the artifact %j", (reference, slug) => {
  expect(parseArtifactSlug(reference)).toBe(slug);
});

test("an address names the revision that the person commented on", () => {
  const revision = "11111111-2222-4333-8444-555555555555";
  expect(parseArtifactRevision(`/a/abc-123?embed=1&revision=${revision}`)).toBe(revision);
  // A revision that isn't a UUID is dropped, not thrown.
  expect(parseArtifactRevision("/a/abc-123?revision=7")).toBeUndefined();
});
