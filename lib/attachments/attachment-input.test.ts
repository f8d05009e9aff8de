/*
 * Checks what becomes of an uploaded file: which media type and name are stored, which data URLs
 * are refused with which words, and where the size limit lies.
 */
import { expect, test } from "vitest";
import { processorTime } from "#test/processor-time.ts";
import { AttachmentRefused, normalizeRunAttachment } from "./attachment-input.ts";

const MAX_BYTES = 5_242_880;

function read({
  filename = "a.txt",
  mediaType = "text/plain",
  url,
}: {
  filename?: string;
  mediaType?: string;
  url: string;
}) {
  // The size must be that of the decoded bytes; every case that goes through here checks it.
  const { content, ...file } = normalizeRunAttachment({ filename, mediaType, url });
  expect(file.byteSize).toBe(content.length);
  return [file.filename, file.mediaType, content.toString()];
}

// A type in the URL beats the one given beside it, and blank falls back to a general one. White
// space in the payload is dropped and padding may be short: "Y Q\n=" is read as "YQ=".
test.each([
  ["text/plain", "data:Text/CSV;charset=utf-8;BASE64,YQ==", "text/csv"],
  [" Application/PDF ", "data:;base64,YQ", "application/pdf"],
  [" ", "data:;base64,Y Q\n=", "application/octet-stream"],
  ["x", "data:application/vnd.ms-excel;base64,YQ==", "application/vnd.ms-excel"],
])("the type %j with %s is %s", (mediaType, url, stored) => {
  expect(read({ mediaType, url })).toEqual(["a.txt", stored, "a"]);
});

// The last name has 254 letters and an emoji of two UTF-16 units, 256 in all. A cut at 255 would
// leave half the emoji, so all of it goes.
test.each([
  ["C:\\My files\\notes.md", "notes.md"],
  ["/home/ada/ notes.md ", "notes.md"],
  [" / / ", "attachment"],
  [`${"a".repeat(254)}😀`, "a".repeat(254)],
])("the file name %j is stored as %j", (filename, stored) => {
  expect(read({ filename, url: "data:text/plain;base64," })).toEqual([stored, "text/plain", ""]);
});

// The refusal quotes the name as it was sent, folders included. "YWFhY" fails because five
// characters leave one over, and a single base64 character cannot make a byte.
test.each([
  ["https://example.com/a", "must be a base64 data URL."],
  ["data:text/plain,a", "must be a base64 data URL."],
  ["data:text/plain;base64,a-b_", "must be a base64 data URL."],
  ["data:application/zip;base64,YQ==", "has unsupported media type application/zip."],
  ["data:video/mp4;base64,YQ==", "has unsupported media type video/mp4."],
  ["data:text/plain;base64,YQ=a", "is not valid base64."],
  ["data:text/plain;base64,YWFhY", "is not valid base64."],
  ["data:text/plain;base64,YQ===", "is not valid base64."],
])("%s is refused: %s", (url, reason) => {
  expect(() => read({ filename: "docs/a.txt", url })).toThrow(new AttachmentRefused(`docs/a.txt ${reason}`));
});

// The limit is inclusive: exactly 5,242,880 bytes pass, one more is refused. The largest file is
// about seven million base64 characters, hence the bound on time.
test("a file of 5 MiB is the largest", () => {
  const url = (size: number) => `data:text/plain;base64,${Buffer.alloc(size).toString("base64")}`;
  const largest = { filename: "a", mediaType: "b", url: url(MAX_BYTES) };
  const take = () => expect(normalizeRunAttachment(largest).byteSize).toBe(MAX_BYTES);
  expect(processorTime(take)).toBeLessThan(1_000);
  expect(() => read({ url: url(MAX_BYTES + 1) })).toThrow("a.txt is too large. Max is 5242880 bytes.");
});
