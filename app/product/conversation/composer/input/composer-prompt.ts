import type { PromptAttachment } from "#shared/product/prompt-attachments.ts";
import type { ComposerPrompt } from "../../../shell/conversation/run-intent.ts";
import { mediaTypeFromFileName } from "./media-types.ts";
import { type PromptFile, textToStore } from "./prompt-files.ts";
import type { PromptSubmission } from "./prompt-input-context.ts";

/** What a composer submitted, as a run takes it; null when there is nothing in it. */
export function composerPrompt({ text, files }: PromptSubmission): ComposerPrompt | null {
  const written = textToStore(text, files).trim();
  if (!written && files.length === 0) return null;
  return { text: written || "Please review the attached file.", attachments: files.map(promptAttachment) };
}

function promptAttachment({ url, mediaType, filename, file }: PromptFile): PromptAttachment {
  const name = filename || "attachment";
  if (!file) throw new Error(`Could not read attachment: ${name}`);
  return { filename: name, mediaType: mediaType || mediaTypeFromFileName(name), byteSize: file.size, url };
}
