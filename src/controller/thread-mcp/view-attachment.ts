import { isEmbeddableImageMediaType } from "#lib/agent-engines/history/attachment-text.ts";
import { viewAttachmentBody } from "#lib/mcp/tools/thread.ts";
import { isPicture } from "#shared/product/is-picture.ts";
import { foldedName } from "#shared/workspace/folded-name.ts";
import type { AttachmentFile, AttachmentSummary, RunAttachments } from "../storage/attachments.ts";
import type { Caller } from "./host/callers.ts";
import { parseBody } from "./host/http-error.ts";
import type { Route } from "./host/routes.ts";
import { toolRoute } from "./host/routes.ts";

const THREAD_URL = /\/thread\/[\da-f-]{36}(?:[/?#]|$)/i;
const IS_THREAD = "This is a Tarn thread URL, not an image attachment.";

type ViewedImage = { filename: string; mediaType: string; data: string };
type AttachmentAnswer =
  | { status: "ok"; images: ViewedImage[] }
  | { status: "not_found" | "not_image" | "none" | "not_attachment"; message: string };

export function viewAttachmentRoute(attachments: RunAttachments): Route {
  return toolRoute("POST /api/thread-mcp/view-attachment", (caller, body) => {
    const { filename, url } = parseBody(viewAttachmentBody, body);
    return url === undefined ? viewAttachment(attachments, caller, filename) : notHere(url);
  });
}

function notHere(url: string): AttachmentAnswer {
  if (THREAD_URL.test(url)) return { status: "not_attachment", message: IS_THREAD };
  return {
    status: "not_found",
    message: `"${url}" is not an attachment in this thread. Tarnwick has no forum images or run artifacts; name an attached image with filename.`,
  };
}

/** Gives the images of the run's own prompt, or the newest of that name in the thread. */
export async function viewAttachment(
  attachments: RunAttachments,
  { run, threadId }: Pick<Caller, "run" | "threadId">,
  filename?: string,
): Promise<AttachmentAnswer> {
  const current = attachments.summaries([run.id]).get(run.id) ?? [];
  const images = current.filter(isImage);
  const content = ({ id }: AttachmentSummary) => attachments.content(run.id, id)!;
  if (filename !== undefined) {
    const own = images.find((image) => foldedName(image.filename) === foldedName(filename));
    const file = own ? content(own) : attachments.threadFileByName(threadId, filename);
    if (!file) return { status: "not_found", message: unknownName(filename, imageNames(attachments, threadId)) };
    if (!isImage(file))
      return { status: "not_image", message: `"${file.filename}" is ${file.mediaType}, not an image.` };
    const image = await viewed(attachments, file);
    if (!image)
      return { status: "not_image", message: `"${file.filename}" is ${file.mediaType}, which can't be shown to you.` };
    return { status: "ok", images: [image] };
  }
  const shown = await Promise.all(images.map((image) => viewed(attachments, content(image))));
  const seen = shown.filter((image) => image !== null);
  if (seen.length > 0) return { status: "ok", images: seen };
  const names = imageNames(attachments, threadId);
  return { status: "none", message: noImages(names, current.length > 0) };
}

function unknownName(filename: string, names: string[]): string {
  return names.length > 0
    ? `No image named "${filename}" in this thread. Available: ${names.join(", ")}.`
    : `No image named "${filename}" — no images have been attached in this thread.`;
}

function noImages(names: string[], hasOthers: boolean): string {
  if (names.length > 0)
    return `No images on this message. Earlier messages in this thread have: ${names.join(", ")}. Call view_attachment with one of those filenames to see it.`;
  return hasOthers
    ? "This message has attachments, but none of them are images."
    : "No attachments were sent with this message.";
}

function imageNames(attachments: RunAttachments, threadId: string): string[] {
  const images = attachments.threadSummaries(threadId).filter(isImage);
  return [...new Set(images.map(({ filename }) => filename))];
}

const isImage = ({ mediaType }: AttachmentSummary) => isPicture(mediaType);

/** Null when it can't be turned into a picture that models read. */
async function viewed(attachments: RunAttachments, file: AttachmentFile): Promise<ViewedImage | null> {
  const { filename, mediaType, url } = await attachments.forModel(file);
  if (!isEmbeddableImageMediaType(mediaType)) return null;
  return { filename, mediaType, data: url.slice(url.indexOf(",") + 1) };
}
