import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { temporaryRuns } from "#test/runs.ts";
import { RunAttachments } from "../storage/attachments.ts";
import { viewAttachment } from "./view-attachment.ts";

const PNG =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

async function thread(...prompts: string[][]) {
  const { database, runs, threadId } = await temporaryRuns();
  const attachments = new RunAttachments(database, () => {});
  const ids = [];
  for (const filenames of prompts) {
    const runId = randomUUID();
    const files = filenames.map((filename) =>
      filename.endsWith(".png")
        ? { filename, mediaType: "image/png", url: PNG }
        : { filename, mediaType: "text/plain", url: "data:text/plain;base64,aGk=" },
    );
    const staged = await attachments.stage(runId, files);
    database.transaction(() => runs.insert(runId, threadId, { prompt: "Look" }, staged));
    ids.push(runId);
  }
  const run = runs.get(ids.at(-1)!);
  return (filename?: string) => viewAttachment(attachments, { run, threadId }, filename);
}

test("an agent sees the images of its prompt, and finds the others by name", async () => {
  const view = await thread(["old.png", "notes.txt"], ["Screen.png", "notes.txt"]);
  expect(view()).toMatchObject({ status: "ok", images: [{ filename: "Screen.png", mediaType: "image/png" }] });
  expect(view("OLD.PNG")).toMatchObject({ status: "ok", images: [{ filename: "old.png" }] });
  expect(view("notes.txt")).toEqual({ status: "not_image", message: '"notes.txt" is text/plain, not an image.' });
  expect(view("hat.png")).toMatchObject({ message: expect.stringContaining("Available: Screen.png, old.png.") });
});

test.each([
  [[["old.png"], ["notes.txt"]], "Earlier messages in this thread have: old.png."],
  [[["notes.txt"]], "This message has attachments, but none of them are images."],
  [[[]], "No attachments were sent with this message."],
])("an agent without images reads why: %j", async (prompts, message) => {
  const view = await thread(...prompts);
  expect(view()).toMatchObject({ status: "none", message: expect.stringContaining(message) });
});
