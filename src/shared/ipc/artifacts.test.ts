/*
 * Pins the limits of requests for artifacts, attachments and preview pictures, and sorts URL paths
 * by whether the artifact service gets them and may change something. Requests go through
 * `received`, whose result is compared with `refused`, any object or the exact parsed value.
 * Attachments and the wireframe reply are parsed directly with their schemas.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { artifacts, isArtifactHttpPath, isArtifactWritePath, localRunAttachmentSchema } from "./artifacts.ts";
import { previewCapture } from "./preview-capture.ts";
import { wireframes } from "./wireframes.ts";

const id = "11111111-2222-3333-4444-555555555555";
const accepted = expect.any(Object);

// Both shapes of a preview request are strict, so a path together with a slug fits neither, and a
// thread alone lacks what each needs. The attachments row without a limit spells out its whole
// result to show that 20 is filled in.
test.each([
  ["workspace.artifactPreview", { threadId: id, filePath: ".artifacts/a.html" }, accepted],
  ["workspace.artifactPreview", { threadId: id, slug: id }, accepted],
  ["workspace.artifactPreview", { threadId: id, filePath: ".artifacts/a.html", slug: id }, refused],
  ["workspace.artifactPreview", { threadId: id }, refused],
  ["runs.threadAttachments", { threadId: id }, { threadId: id, limit: 20 }],
  ["runs.threadAttachments", { threadId: id, limit: 51 }, refused],
  ["runs.producedAttachments", { runIds: Array(25).fill(id) }, accepted],
  ["runs.producedAttachments", { runIds: Array(26).fill(id) }, refused],
  ["runs.producedAttachments", { runIds: [] }, refused],
] as const)("%s keeps its limits", (name, request, expected) => {
  expect(received(artifacts[name], request)).toEqual(expected);
});

// A write path also counts as an artifact path, so `write` expects true from both functions,
// `read` only from the first and null from neither. `/api/artifacts/1/2` has one segment too many,
// and `thread/` has nothing after the slash that ends the thread's part.
test.each([
  ["/a/plan", "read"],
  ["/a/plan/style.css", "read"],
  ["/a/", null],
  ["/api/artifacts/1", "read"],
  ["/api/artifacts/1/2", null],
  ["/api/artifact-review/plan", "read"],
  ["/api/artifact-review/plan/draft", "write"],
  ["/api/artifact-review/plan/submit", "write"],
  ["/api/artifact-review/plan/restore", "write"],
  ["/api/artifact-review/plan/delete", null],
  ["/api/workspace/artifacts/thread/a/index.html", "read"],
  ["/api/workspace/artifacts/thread/", null],
  ["/index.html", null],
])("the artifact service gets %s as a %s", (path, use) => {
  expect(isArtifactHttpPath(path)).toBe(use !== null);
  expect(isArtifactWritePath(path)).toBe(use === "write");
});

const screenshot = {
  id: "shot",
  kind: "screenshot",
  url: `/api/artifacts/${id}`,
  contentType: "image/png",
  sizeBytes: 5,
  segment: null,
  durationMs: null,
  posterUrl: null,
  title: null,
  summary: "The login page",
  checks: [{ ok: true, label: "Logged in" }],
  failed: false,
  error: null,
  narrated: false,
  captions: [],
  provider: null,
  model: null,
  costUsd: null,
  createdAt: "2026-03-01T12:00:00.000Z",
};

test.each([
  ["all that is known about it", {}, true],
  ["a negative size", { sizeBytes: -1 }, false],
  ["a title of 1,001 characters", { title: "x".repeat(1_001) }, false],
  ["an unknown field", { colour: "red" }, false],
])("what a run made is told with %s: %3$s", (_case, change, told) => {
  // `change` is spread last so that it replaces the valid field; every other field stays
  // acceptable, and the outcome hangs on the change alone.
  expect(localRunAttachmentSchema.safeParse({ ...screenshot, ...change }).success).toBe(told);
});

/**
 * `x` lies on its lowest accepted value, as one less is refused below. A width may be a fraction,
 * but not 0.
 */
const area = { x: -100_000, y: 0, w: 0.5, h: 100_000 };

test.each([
  ["at the far left", {}, accepted],
  ["without a width", { w: 0 }, refused],
  ["further left", { x: -100_001 }, refused],
  ["without an end", { h: Number.POSITIVE_INFINITY }, refused],
])("a picture is taken of an area %s", (_case, change, expected) => {
  const request = { frameKey: id, format: "jpg", rect: { ...area, ...change } };
  expect(received(previewCapture["app.capturePreview"], request)).toEqual(expected);
});

test("a wireframe's share has no path", () => {
  const { reply } = wireframes["wireframes.share"];
  expect(
    [
      { id, path: "" },
      { id, path: "/w" },
    ].map((share) => reply.safeParse(share).success),
  ).toEqual([true, false]);
});
