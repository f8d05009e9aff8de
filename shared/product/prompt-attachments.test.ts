/*
 * Pins the limits of a prompt attachment by changing one field of a valid file at a time and
 * reading the first fault.
 */
import { expect, test } from "vitest";
import { MAX_ATTACHMENT_DATA_URL_CHARS, promptAttachmentSchema } from "./prompt-attachments.ts";

const file = { filename: "a.txt", mediaType: "text/plain", byteSize: 5, url: "data:text/plain;base64,aGVsbG8=" };
const longest = "data:text/plain;base64,".padEnd(6_990_776, "A");
const NOT_BASE64 = "An attachment must be a base64 data URL.";

test("the largest file fits into the longest data URL", () => {
  // That is 5 + 255 + 8 characters of prefix, then 4 * 1,747,627 of base64 for 5,242,880 bytes,
  // since a last, incomplete group of three still takes four characters.
  expect(MAX_ATTACHMENT_DATA_URL_CHARS).toBe(6_990_776);
});

// An undefined fault means that the file is accepted. The base64 mark has to stand before the
// first comma, in capitals or not.
test.each([
  ["a base64 data URL", {}, undefined],
  ["its marks in capitals", { url: "DATA:text/plain;BASE64,aGVsbG8=" }, undefined],
  ["no media type", { url: "data:;base64,aGVsbG8=" }, undefined],
  ["plain text", { url: "data:text/plain,hello" }, NOT_BASE64],
  ["the mark within the data", { url: "data:text/plain,;base64,aGVsbG8=" }, NOT_BASE64],
  ["a link", { url: "https://example.com/;base64,a" }, NOT_BASE64],
  ["the longest URL", { url: longest }, undefined],
  ["a longer URL", { url: `${longest}A` }, expect.any(String)],
  ["a file of 5 MiB", { byteSize: 5_242_880 }, undefined],
  ["a larger file", { byteSize: 5_242_881 }, expect.any(String)],
])("an attachment with %s", (_case, change, fault) => {
  expect(promptAttachmentSchema.safeParse({ ...file, ...change }).error?.issues[0]?.message).toEqual(fault);
});
