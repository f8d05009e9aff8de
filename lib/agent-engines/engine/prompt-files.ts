import { dirname } from "node:path/posix";
import {
  clarifyInlineTextAttachmentReferences,
  embeddedImageMarker,
  isEmbeddableImageMediaType,
  liesInWorkspace,
  type ModelAttachment,
  renderAttachmentAsText,
  shouldInspectAttachmentAsFile,
  workspaceAttachmentRelativePath,
} from "../history/attachment-text.ts";
import type { EngineInput } from "../run-payload.ts";
import type { Turn } from "./driver.ts";
import type { Place } from "./place.ts";
import { parseDataUrl } from "./prompt-image.ts";

/**
 * The prompt with what was sent along: small texts and the pictures that the model sees stand in it, and everything but
 * the small texts also lies in the workspace. Files of earlier prompts come there with it.
 */
export async function promptWithFiles(
  { prompt, attachments = [], earlierFiles = [], queryId }: EngineInput,
  { place, seesImages }: { place: Place; seesImages: boolean },
): Promise<Turn["prompt"]> {
  const files = attachments.map((attachment, index) => {
    const path = workspaceAttachmentRelativePath(queryId, index, attachment.filename);
    const isLarge = shouldInspectAttachmentAsFile(attachment);
    const isShown = seesImages && !isLarge && isEmbeddableImageMediaType(attachment.mediaType);
    return { attachment, path, isShown };
  });
  const stored = files.filter(({ attachment }) => liesInWorkspace(attachment));
  const written = [...earlierFiles, ...stored.map(({ attachment: { url }, path }) => ({ path, url }))];
  // The person's own Git is not to see them.
  if (written[0]) await place.write(`${dirname(dirname(dirname(written[0].path)))}/.gitignore`, "*\n");
  for (const { path, url } of written) await place.write(path, Buffer.from(parseDataUrl(url).base64, "base64"));

  const texts = files.map(({ attachment, path, isShown }) =>
    isShown ? embeddedImageMarker(attachment) : renderAttachmentAsText(attachment, { workspaceRelativePath: path }),
  );
  return {
    text: listOf(stored) + clarifyInlineTextAttachmentReferences(prompt, attachments) + texts.join(""),
    images: files.flatMap(({ attachment, isShown }) => (isShown ? parseDataUrl(attachment.url) : [])),
  };
}

function listOf(files: { attachment: ModelAttachment; path: string }[]): string {
  if (files.length === 0) return "";
  const lines = files.map(
    ({ attachment: { mediaType, byteSize }, path }) => `- ${path} (${mediaType}, ${byteSize} bytes)`,
  );
  return `<run-input-files>\n${lines.join("\n")}\n</run-input-files>\n\n`;
}
