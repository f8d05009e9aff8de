import type { LocalProducedAttachment } from "#ipc/artifacts.ts";
import type { RunAttachmentKind } from "#shared/product/run-attachment.ts";
import { documentKind } from "./document-kind.ts";

const NAMES: Record<RunAttachmentKind, string> = {
  screenshot: "Screenshot",
  video: "Recording",
  generated_image: "Generated image",
  document: "Document",
  web_artifact: "Web artifact",
};

/** What a file that a run produced is called. */
export const producedTitle = ({ title, segment, kind }: LocalProducedAttachment): string =>
  title || segment || NAMES[kind];

/** What sort of file it is; a document says what can be done with it. */
export function producedKind(attachment: LocalProducedAttachment): string {
  if (attachment.kind === "document") return documentKind(attachment).label;
  return attachment.kind === "video" ? "Video" : NAMES[attachment.kind];
}
