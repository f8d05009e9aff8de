import { expect, test } from "vitest";
import {
  clarifyInlineTextAttachmentReferences,
  type ModelAttachment,
  renderAttachmentAsText,
  workspaceAttachmentRelativePath,
} from "./attachment-text.ts";

const file = (change: Partial<ModelAttachment> = {}): ModelAttachment => ({
  filename: "notes (1).txt",
  mediaType: "Text/Plain; charset=utf-8",
  byteSize: 5,
  url: `data:text/plain;base64,${btoa("Hello")}`,
  ...change,
});

test.each([
  ["a text", file(), "\nHello\n[End inline text attachment: notes (1).txt]"],
  ["a text of the largest size", file({ byteSize: 32_768 }), "\nHello\n"],
  ["a larger text", file({ byteSize: 32_769 }), "available as workspace file a/b."],
  ["a text that is not in base64", file({ url: "data:text/plain,Hello" }), "5 bytes) — not shown inline]"],
  [
    "a small document",
    file({ mediaType: "application/pdf" }),
    "(application/pdf, 5 bytes) — not shown inline; available as workspace file a/b]",
  ],
  ["a picture", file({ mediaType: "image/png", byteSize: 3_000_000 }), "`view_attachment` tool with filename"],
  ["a large drawing", file({ mediaType: "image/svg+xml", byteSize: 3_000_000 }), "[Large attachment"],
])("%s is told so", (_, attachment, expected) => {
  expect(renderAttachmentAsText(attachment, { workspaceRelativePath: "a/b" })).toContain(expected);
});

test("the path of a file is safe and keeps its place", () => {
  expect(workspaceAttachmentRelativePath("../r1", 2, "C:\\my files\\Über  uns.md")).toBe(
    ".tarn/run-inputs/r1/attachments/03-U-ber-uns.md",
  );
  expect(workspaceAttachmentRelativePath("r1", 99, "???")).toBe(".tarn/run-inputs/r1/attachments/100-attachment");
});

test("a prompt's references say where the text is", () => {
  const prompt =
    "Read [Text  1:   notes (1).txt].\nSee attached pasted context: notes (1).txt\n[Image 1: notes (1).txt]";
  expect(clarifyInlineTextAttachmentReferences(prompt, [file()])).toBe(
    "Read [Text 1: notes (1).txt — complete contents included below; not a workspace file].\n" +
      'Pasted context "notes (1).txt" is included in full below; it is not a workspace file.\n[Image 1: notes (1).txt]',
  );
});
