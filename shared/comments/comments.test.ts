/*
 * Checks the limits of comment locations, the first record of a model consultation, and the form
 * in which names are compared. The location cases start from one valid object for each larger kind
 * and spread a change over it, so a refusal comes from that change. The base objects must
 * therefore stay valid themselves.
 */
import { expect, test } from "vitest";
import { CommentLocationSchema } from "../comment-location.ts";
import { compactSearchText } from "./comment-input.ts";
import { modelConsultationMetadata, modelConsultationSchema } from "./model-consultation.ts";

const id = "11111111-2222-3333-4444-555555555555";
const capturedAt = "2026-03-01T12:00:00.000Z";
const message = {
  kind: "message",
  capturedAt,
  runId: id,
  role: "response",
  selectedText: "Yes",
  startOffset: 0,
  endOffset: 3,
};
/**
 * The empty strings are deliberate input: a place in code needs no selected text, unlike one in a
 * message.
 */
const code = { kind: "code", capturedAt, repoId: id, file: "a.ts", revision: "", selectedText: "", nearbyText: "" };
const preview = { kind: "preview", capturedAt, url: "http://127.0.0.1:3000/", selector: "button", text: "" };
/**
 * Sits on the edges of the ranges: 0 and 1 for the fractions, the largest width and the smallest
 * height.
 */
const wireframe = {
  kind: "wireframe",
  capturedAt,
  wireframeId: id,
  x: 0,
  y: 1,
  viewportWidth: 20_000,
  viewportHeight: 1,
};

// In the second case 3 to 3 fails the comparison of the offsets. In the third, 0 is greater than
// -1, so that comparison holds and the limits of the single fields have to refuse it.
test.each([
  ["a selection", message, true],
  ["a selection that ends where it starts", { ...message, startOffset: 3 }, false],
  ["a selection that ends at 0", { ...message, startOffset: -1, endOffset: 0 }, false],
  ["a selection without text", { ...message, selectedText: "" }, false],
  ["a line of code without selected text", code, true],
  ["16,000 characters of code", { ...code, selectedText: "x".repeat(16_000) }, true],
  ["more code", { ...code, selectedText: "x".repeat(16_001) }, false],
  ["a page of an app", preview, true],
  ["an artifact", { ...preview, url: "/workspace/.artifacts/plan/INDEX.HTML" }, true],
  ["a source file", { ...preview, url: "/workspace/src/index.html" }, false],
  ["a page outside of the workspace", { ...preview, url: "/workspace/.artifacts/../../index.html" }, false],
  ["a file transfer", { ...preview, url: "ftp://example.com/" }, false],
  ["a script", { ...preview, url: "javascript:alert(1)" }, false],
  ["no address", { ...preview, url: "my page" }, false],
  ["a JPEG screenshot", { ...preview, screenshot: "data:image/jpeg;base64,/9j/4A==" }, true],
  ["a PNG screenshot", { ...preview, screenshot: "data:image/png;base64,iVBORw0K" }, false],
  ["a corner of a wireframe", wireframe, true],
  ["a point beside a wireframe", { ...wireframe, x: 1.01 }, false],
  ["a side conversation", { kind: "contextual", capturedAt, runId: id }, true],
  ["a day", { kind: "contextual", capturedAt: "2026-03-01", runId: id }, false],
  ["an unknown kind", { kind: "image", capturedAt }, false],
])("a comment is pinned to %s: %3$s", (_case, location, accepted) => {
  expect(CommentLocationSchema.safeParse(location).success).toBe(accepted);
});

// Zod objects strip unknown keys by default. `toEqual` would fail if "colour" were kept, and
// `parse` would throw if the schema became strict.
test("a location drops what it does not know", () => {
  expect(CommentLocationSchema.parse({ ...message, colour: "red" })).toEqual(message);
});

test("a new consultation thinks, and its cost is open", () => {
  const consultation = {
    runId: id,
    triggerCommentId: id,
    engineId: "api/openai/gpt",
    handle: "gpt",
    label: "GPT",
    costLabel: null,
  };
  // No status is passed, so the default "thinking" is used. The schema is strict, so parsing the
  // record also shows that it has no keys beyond the known ones.
  const record = modelConsultationMetadata(consultation);
  expect(modelConsultationSchema.parse(record)).toEqual({ ...consultation, version: 1, status: "thinking" });
});

test("mention queries and names are compared by letters and digits", () => {
  expect(compactSearchText(" Qwen3-Coder: 30B ")).toBe("qwen3coder30b");
});
