/*
 * Checks how a path yields an extension, and how that extension decides the preview kind, MIME
 * type and read limit.
 */
import { expect, test } from "vitest";
import {
  WORKSPACE_FILE_PREVIEWS,
  workspaceFileExtension,
  workspaceFilePreviewKind,
  workspaceFilePreviewMimeType,
  workspaceFileReadLimit,
} from "./file-previews.ts";

/**
 * Both limits are written out in bytes, 1 MiB and 25 MiB, so a changed constant shows up here.
 */
const TEXT = 1_048_576;
const MEDIA = 26_214_400;

test.each([
  ["shots/Login.PNG", "png", "image", "image/png", MEDIA],
  ["notes.d/README.md", "md", "markdown", "text/markdown", TEXT],
  ["data.tar.csv", "csv", "table", "text/csv", TEXT],
  ["paper.pdf", "pdf", "pdf", "application/pdf", MEDIA],
  ["app.ts", "ts", null, null, TEXT],
  ["config/.env", "", null, null, TEXT],
  ["v1.2/Makefile", "", null, null, TEXT],
  ["a.constructor", "constructor", null, null, TEXT],
  [`a.${"X".repeat(65)}`, "x".repeat(64), null, null, TEXT],
])("%s", (path, extension, kind, mimeType, limit) => {
  expect(workspaceFileExtension(path)).toBe(extension);
  // Upper case shows that the lookups fold case themselves.
  const given = extension.toUpperCase();
  expect([workspaceFilePreviewKind(given), workspaceFilePreviewMimeType(given), workspaceFileReadLimit(given)]).toEqual(
    [kind, mimeType, limit],
  );
});

test("35 extensions have a preview", () => {
  // The map is keyed by extension, so one listed under two kinds would count once.
  expect(WORKSPACE_FILE_PREVIEWS.size).toBe(35);
});
