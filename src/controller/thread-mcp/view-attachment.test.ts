/*
 * Checks which attachments an agent gets to see, and what it reads when there are none. The tests
 * by filename call viewAttachment directly on stored runs, while the forum test goes through a
 * served thread, since links are resolved in the route. In the first kind the last prompt belongs
 * to the run that asks, and those before it are the thread's earlier messages.
 */
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { temporaryRuns } from "#test/runs.ts";
import { servedThread } from "#test/served-thread.ts";
import { RunAttachments } from "../storage/attachments.ts";
import { viewAttachment } from "./view-attachment.ts";

const CONTENTS: Record<string, [mediaType: string, base64: string]> = {
  png: [
    "image/png",
    "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  ],
  svg: ["image/svg+xml", "PHN2Zy8+"],
  txt: ["text/plain", "aGk="],
};

/**
 * Each list holds the filenames of one run's prompt, oldest first. The returned function asks as
 * the last run, with or without a filename.
 */
async function thread(...prompts: string[][]) {
  const { database, runs, threadId } = await temporaryRuns();
  const attachments = new RunAttachments(database, () => {});
  const ids = [];
  for (const filenames of prompts) {
    const runId = randomUUID();
    const files = filenames.map((filename) => {
      // The extension picks type and bytes, so old.png and Screen.png have the same content and
      // differ by name alone.
      const [mediaType, base64] = CONTENTS[filename.split(".").at(-1)!]!;
      return { filename, mediaType, url: `data:${mediaType};base64,${base64}` };
    });
    // Staging is awaited ahead of the transaction, whose callback is synchronous.
    const staged = await attachments.stage(runId, files);
    database.transaction(() => runs.insert(runId, threadId, { prompt: "Look" }, staged));
    ids.push(runId);
  }
  const run = runs.get(ids.at(-1)!);
  return (filename?: string) => viewAttachment(attachments, { run, threadId }, filename);
}

test("an agent sees the images of its prompt, and finds the others by name", async () => {
  // This name is spelled with U and a combining diaeresis, while the agent asks below with the
  // single character. Both have to fold to the same name.
  const view = await thread(["old.png", "notes.txt", "U\u0308bersicht.png"], ["Screen.png", "logo.svg", "notes.txt"]);
  expect(await view()).toMatchObject({ status: "ok", images: [{ filename: "Screen.png", mediaType: "image/png" }] });
  // The file belongs to the earlier run and is asked for in capitals, which covers the search
  // through the thread and the folding of case.
  expect(await view("OLD.PNG")).toMatchObject({ status: "ok", images: [{ filename: "old.png" }] });
  expect(await view("\u00dcbersicht.png")).toMatchObject({ status: "ok" });
  expect(await view("notes.txt")).toEqual({ status: "not_image", message: '"notes.txt" is text/plain, not an image.' });
  expect(await view("logo.svg")).toMatchObject({ status: "not_image" });
  // The list begins with the asking run's image, and leaves out the text files and the SVG.
  expect(await view("hat.png")).toMatchObject({
    message: expect.stringContaining("Available: Screen.png, old.png, U\u0308bersicht.png."),
  });
});

test("an agent sees the images of its project's forum by their links", async () => {
  const { call, controller, project } = await servedThread();
  const upload = async (projectId: string, type: string) => {
    const [mediaType, base64] = CONTENTS[type]!;
    const file = { filename: `hat.${type}`, mediaType, bytes: Buffer.from(base64, "base64"), userId: null };
    return (await controller.forumAttachments.upload({ ...file, projectId })).url;
  };
  // A second project needs its own root and its own device and inode numbers.
  const other = controller.projects.upsert({ root: "/farm", source: "folder", remoteHost: null }, { dev: 2n, ino: 2n });
  const view = (url: string) => call("view-attachment", { url });
  expect(await view(await upload(project.id, "png"))).toMatchObject({
    status: "ok",
    images: [{ filename: "hat.png" }],
  });
  expect(await view(await upload(project.id, "txt"))).toMatchObject({ status: "not_image" });
  // This upload exists, but in the other project's forum, so for this thread it counts as not
  // found.
  expect(await view(await upload(other.id, "png"))).toMatchObject({ status: "not_found" });
  // A project's id serves here, as the check looks at the form of the path and not at whether such
  // a thread exists.
  expect(await view(`/app/thread/${other.id}`)).toMatchObject({ status: "not_attachment" });
});

// The last list is the prompt of the run that asks. So the first case has an image one message
// earlier, the second a text file alone, and the third no files at all.
test.each([
  [[["old.png"], ["notes.txt"]], "Earlier messages in this thread have: old.png."],
  [[["notes.txt"]], "This message has attachments, but none of them are images."],
  [[[]], "No attachments were sent with this message."],
])("an agent without images reads why: %j", async (prompts, message) => {
  const view = await thread(...prompts);
  expect(await view()).toMatchObject({ status: "none", message: expect.stringContaining(message) });
});
