/*
 * Checks how the files of earlier prompts reach a later model and the thread's history. The images
 * selected for embedding go on to the message renderer together with the attachments, and both
 * steps must work on the same objects, since the selection is a set that is looked up by identity.
 */
import { expect, test } from "vitest";
import { attachmentHistoryEntries } from "./history-entries.ts";
import { renderHistoryUserMessage, selectEmbeddableImages } from "./history-messages.ts";

const file = (filename: string, mediaType: string, content: string) => {
  const url = `data:${mediaType};base64,${btoa(content)}`;
  // `btoa` takes only characters up to U+00FF, so `content.length` is the decoded byte count too:
  // "heic" gives the 4 bytes expected below.
  return { id: filename, filename, mediaType, byteSize: content.length, url };
};
const drawing = file("logo.svg", "image/svg+xml", "<svg/>");

test("models see earlier pictures again, and read drawings", () => {
  const attachments = [drawing, file("photo.heic", "image/heic", "heic"), file("shop.png", "image/png", "png")];
  const embeddedImages = selectEmbeddableImages({
    rows: ["r1"],
    attachmentsByRun: new Map([["r1", attachments]]),
    visionCapable: true,
    budget: 6,
  });
  const message = renderHistoryUserMessage({ runId: "r1", prompt: "Look", attachments, embeddedImages });
  expect(message!.messages).toMatchObject([{ content: [{ type: "text" }, { type: "image", mediaType: "image/png" }] }]);
  expect(message!.text).toContain("\n<svg/>\n");
  expect(message!.text).toContain("photo.heic (image/heic, 4 bytes) — not shown inline; available");
});

test("a thread's history keeps the text of a drawing", () => {
  expect(attachmentHistoryEntries(drawing)).toMatchObject([{ text: "Attachment: logo.svg (image/svg+xml)\n<svg/>" }]);
});
