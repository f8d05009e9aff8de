import type { PromptAttachment } from "#shared/product/prompt-attachments.ts";
import type { ComposerPrompt } from "../../../shell/conversation/run-intent.ts";
import { mediaTypeFromFileName } from "./media-types.ts";
import { type PromptFile, textToSend } from "./prompt-files.ts";
import type { PromptSubmission } from "./prompt-input-context.ts";

/** What a composer submitted, as a run takes it; null when there is nothing in it. */
export function composerPrompt({ text, files }: PromptSubmission): ComposerPrompt | null {
  // The type is part of how the text names a file, and has to be the one that is stored.
  const typed = files.map((file) => ({ ...file, mediaType: file.mediaType || mediaTypeFromFileName(file.filename) }));
  const written = textToSend(text, typed).trim();
  if (!written && files.length === 0) return null;
  return { text: written || "Please review the attached file.", attachments: typed.map(promptAttachment) };
}

function promptAttachment({ url, mediaType, filename, file }: PromptFile): PromptAttachment {
  const name = filename || "attachment";
  if (!file) throw new Error(`Could not read attachment: ${name}`);
  return { filename: name, mediaType, byteSize: file.size, url };
}
