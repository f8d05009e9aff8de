/*
 * Builds run attachments and checks how they are grouped, which failures stay unresolved and how
 * they are worded, and then how the kind of a document is found. The order of the arguments stands
 * for the order of production, which decides whether a capture can make good an earlier one.
 */
import { expect, test } from "vitest";
import type { RunAttachmentItem } from "#shared/product/run-attachment.ts";
import { attachmentGroups } from "./attachment-groups.ts";
import { documentKind } from "./document-kind.ts";

/**
 * Gives each item its own id, so that items with otherwise equal fields can be told apart in the
 * comparisons.
 */
let made = 0;
function item(fields: Partial<RunAttachmentItem> = {}): RunAttachmentItem {
  return {
    id: `${++made}`,
    kind: "screenshot",
    url: "/api/artifacts/1",
    contentType: null,
    sizeBytes: null,
    segment: "Sign in",
    durationMs: null,
    posterUrl: null,
    title: null,
    summary: null,
    checks: [],
    failed: false,
    error: null,
    narrated: false,
    captions: [],
    provider: null,
    model: null,
    costUsd: null,
    createdAt: "2026-01-01T00:00:00Z",
    ...fields,
  };
}
/**
 * Both checks carry the same label, since a pass is matched to a failure by its label.
 */
const passed = [{ ok: true, label: "The list is there" }];
const missed = [{ ok: false, label: "The list is there" }];
const groupOf = (...items: RunAttachmentItem[]) => attachmentGroups(items)[0]!;

test("each segment has its captures, with recordings first and six of them in view", () => {
  const shots = Array.from({ length: 6 }, () => item());
  const film = item({ kind: "video" });
  const loose = item({ segment: null });
  const groups = attachmentGroups([...shots, loose, film]);
  expect(groups.map(({ label }) => label)).toEqual(["Sign in", null]);
  // Seven captures share the segment: the film moves to the front, five screenshots fill the six
  // places, and the sixth is extra.
  expect(groups[0]!.previewItems).toEqual([film, ...shots.slice(0, 5)]);
  expect(groups[0]!.extraCaptures).toEqual(shots.slice(5));
});

test("a failed capture is made good by a later one that shows the same", () => {
  const failed = item({ failed: true, checks: missed });
  expect(groupOf(failed, item({ checks: passed })).unresolvedFailures).toBe(0);
  // A later capture without checks says nothing about the label that failed.
  expect(groupOf(failed, item()).unresolvedFailures).toBe(1);
  expect(groupOf(item({ checks: passed }), failed).unresolvedFailures).toBe(1);
});

test("a failed capture without checks is made good by any clean one of its own segment", () => {
  // With no checks to match, a later capture with an empty list counts as clean. Under a null
  // segment nothing ties the two together, so the failure stays.
  const sequence = (segment: string | null, ...later: Partial<RunAttachmentItem>[]) =>
    groupOf(item({ segment, failed: true }), ...later.map((fields) => item({ segment, ...fields }))).unresolvedFailures;
  expect(sequence("Sign in", {})).toBe(0);
  expect(sequence("Sign in", { checks: missed })).toBe(1);
  expect(sequence(null, {})).toBe(1);
});

test("a screenshot knows better than the recording around it", () => {
  // The recording comes later, yet its failed check is ignored because a screenshot has one with
  // the same label.
  const group = groupOf(item({ checks: passed }), item({ kind: "video", checks: missed }));
  expect(group).toMatchObject({ checks: passed, checkSummary: "1 check passed" });
});

test("the same reason is told once, and a recording that failed has one", () => {
  const failed = item({ failed: true, error: "The page did not load." });
  // The copy counts as a second failure but adds no second reason. The video has no error of its
  // own and gets the stock sentence.
  const group = groupOf(failed, { ...failed }, item({ kind: "video", failed: true }));
  expect(group.failureLabel).toBe("2 captures failed · The page did not load.");
  expect(group.renderFailureReasons).toEqual(["The video could not be rendered."]);
});

test("a document is known by its name, else by its type", () => {
  const type = (title: string | null, contentType: string | null = null) => documentKind({ title, contentType }).type;
  expect(type("quarterly-report.XLSX")).toBe("Spreadsheet");
  expect(type(null, "application/pdf")).toBe("PDF");
  expect(type("notes", "text/plain; charset=utf-8")).toBe("Text");
  // An extension that is also the name of an inherited object property must not be found in the
  // table.
  expect(type("a.constructor")).toBe("File");
});
