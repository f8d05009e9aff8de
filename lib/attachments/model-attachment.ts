import type { ModelAttachment } from "../agent-engines/history/attachment-text.ts";
import type { Log } from "../log.ts";
import { base64DataUrl, parseBase64DataUrl } from "./base64-data-url.ts";
import { extractDocxText, isDocxMediaType } from "./docx-text.ts";
import { isReadByModels, pictureForModel } from "./model-image.ts";

/** Turns a file that models can't read into one that they can: a Word document into its text, a scan into its first page. */
export async function materializeAttachmentForModel(attachment: ModelAttachment, log: Log): Promise<ModelAttachment> {
  const { filename, mediaType, url } = attachment;
  if (isDocxMediaType(mediaType)) {
    const text = await extractDocxText(url, log);
    return fileOf(filename, "text/plain", text ?? `[Could not extract text from Word document "${filename}".]`);
  }
  const data = isReadByModels(mediaType) ? null : parseBase64DataUrl(url);
  const picture = data && (await pictureForModel(Buffer.from(data.payload, "base64"), mediaType, log));
  return picture ? fileOf(filename, picture.mediaType, picture.content) : attachment;
}

function fileOf(filename: string, mediaType: string, content: string | Buffer): ModelAttachment {
  const bytes = Buffer.from(content);
  return { filename, mediaType, byteSize: bytes.length, url: base64DataUrl(mediaType, bytes) };
}
