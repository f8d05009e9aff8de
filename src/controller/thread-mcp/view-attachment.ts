/*
 * Finds the images that an agent asks for and returns them as base64 data, or a message that tells
 * why it can't. A url is looked up in the forum of the thread's project; otherwise the run's own
 * prompt is searched, and with a filename the rest of the thread too. A file that was asked for by
 * name or link passes through answerWith, the images of a prompt go straight to viewed. What isn't
 * found or can't be shown is an ordinary answer with a status, so that the agent can read it and
 * try another name.
 */
import type { ModelAttachment } from "#lib/agent-engines/history/attachment-text.ts";
import { isEmbeddableImageMediaType } from "#lib/agent-engines/history/attachment-text.ts";
import { viewAttachmentBody } from "#lib/mcp/tools/thread.ts";
import { isPicture } from "#shared/product/is-picture.ts";
import { foldedName } from "#shared/workspace/folded-name.ts";
import type { Controller } from "../facade/controller.ts";
import type { AttachmentSummary, RunAttachments } from "../storage/attachments.ts";
import type { Caller } from "./host/callers.ts";
import { parseBody } from "./host/http-error.ts";
import type { Route } from "./host/routes.ts";
import { toolRoute } from "./host/routes.ts";

/**
 * Matches /thread/ and 36 hex digits or hyphens, followed by a slash, a question mark, a hash or
 * the end. So /app/thread/ with an id matches, and with a longer id it doesn't.
 */
const THREAD_URL = /\/thread\/[\da-f-]{36}(?:[/?#]|$)/i;
const IS_THREAD = "This is a Tarn thread URL, not an image attachment.";

type ViewedImage = { filename: string; mediaType: string; data: string };
type AttachmentAnswer =
  | { status: "ok"; images: ViewedImage[] }
  | { status: "not_found" | "not_image" | "none" | "not_attachment"; message: string };

type ViewAttachmentOptions = Pick<Controller, "attachments" | "forumAttachments" | "threads">;

export function viewAttachmentRoute({ attachments, forumAttachments, threads }: ViewAttachmentOptions): Route {
  return toolRoute("POST /api/thread-mcp/view-attachment", async (caller, body) => {
    const { filename, url } = parseBody(viewAttachmentBody, body);
    // A filename counts only without a url; when both are given, the url decides.
    if (url === undefined) return viewAttachment(attachments, caller, filename);
    if (THREAD_URL.test(url)) return { status: "not_attachment", message: IS_THREAD };
    // The project comes from the caller's thread and not from the link, which keeps the forums of
    // other projects out of reach. No match leaves file undefined.
    const [file] = await forumAttachments.forPrompt(threads.get(caller.threadId).projectId, url);
    return file ? answerWith(attachments, file) : { status: "not_found", message: notHere(url) };
  });
}

const notHere = (url: string) =>
  `"${url}" is no image of this thread or of its project's forum. Name an attached image with filename.`;

/** Gives the images of the run's own prompt, or the newest of that name in the thread. */
export async function viewAttachment(
  attachments: RunAttachments,
  { run, threadId }: Pick<Caller, "run" | "threadId">,
  filename?: string,
): Promise<AttachmentAnswer> {
  const current = attachments.summaries([run.id]).get(run.id) ?? [];
  const images = current.filter(isImage);
  // The ids passed in come from this run's own summaries, which is what the non-null assertion
  // relies on.
  const content = ({ id }: AttachmentSummary) => attachments.content(run.id, id)!;
  if (filename !== undefined) {
    // The run's own images go first, so if an earlier message also has a Screen.png, the one of
    // this prompt is shown. Names are compared folded, so OLD.PNG finds old.png.
    const own = images.find((image) => foldedName(image.filename) === foldedName(filename));
    // The search through the thread isn't narrowed to images here. So notes.txt is found, and the
    // agent reads that it is text/plain instead of that there is no such file.
    const file = own ? content(own) : attachments.threadFileByName(threadId, filename);
    if (!file) return { status: "not_found", message: unknownName(filename, imageNames(attachments, threadId)) };
    return answerWith(attachments, file);
  }
  const shown = await Promise.all(images.map((image) => viewed(attachments, content(image))));
  // One image that can't be converted drops out without failing the others. If none is left, the
  // answer is the same as for a prompt without images.
  const seen = shown.filter((image) => image !== null);
  if (seen.length > 0) return { status: "ok", images: seen };
  const names = imageNames(attachments, threadId);
  return { status: "none", message: noImages(names, current.length > 0) };
}

async function answerWith(attachments: RunAttachments, file: ModelAttachment): Promise<AttachmentAnswer> {
  const { filename, mediaType } = file;
  // The stored type is checked before the conversion, and the converted one after it in viewed. An
  // image can pass the first and fail the second, hence the two messages.
  if (!isImage(file)) return { status: "not_image", message: `"${filename}" is ${mediaType}, not an image.` };
  const image = await viewed(attachments, file);
  if (image) return { status: "ok", images: [image] };
  return { status: "not_image", message: `"${filename}" is ${mediaType}, which can't be shown to you.` };
}

function unknownName(filename: string, names: string[]): string {
  return names.length > 0
    ? `No image named "${filename}" in this thread. Available: ${names.join(", ")}.`
    : `No image named "${filename}" — no images have been attached in this thread.`;
}

function noImages(names: string[], hasOthers: boolean): string {
  // Names that the agent can ask for next matter more than why this prompt has no images, so they
  // come first.
  if (names.length > 0)
    return `No images on this message. Earlier messages in this thread have: ${names.join(", ")}. Call view_attachment with one of those filenames to see it.`;
  return hasOthers
    ? "This message has attachments, but none of them are images."
    : "No attachments were sent with this message.";
}

function imageNames(attachments: RunAttachments, threadId: string): string[] {
  const images = attachments.threadSummaries(threadId).filter(isImage);
  // A name that several messages share is listed once. The comparison is exact, so a.png and A.png
  // both appear.
  return [...new Set(images.map(({ filename }) => filename))];
}

const isImage = ({ mediaType }: Pick<AttachmentSummary, "mediaType">) => isPicture(mediaType);

/** Null when it can't be turned into a picture that models read. */
async function viewed(attachments: RunAttachments, file: ModelAttachment): Promise<ViewedImage | null> {
  // The type is tested on what forModel returns and not on the stored file, as the two may differ.
  const { filename, mediaType, url } = await attachments.forModel(file);
  if (!isEmbeddableImageMediaType(mediaType)) return null;
  // Keeps what follows the first comma of the data URL: "data:image/png;base64,aGk=" becomes
  // "aGk=".
  return { filename, mediaType, data: url.slice(url.indexOf(",") + 1) };
}
