import type { PromptAttachment } from "#shared/product/prompt-attachments.ts";
import type { ComposerPrompt } from "../../../shell/services/conversation/run-intent.ts";
import { mediaTypeFromFileName } from "./media-types.ts";
import { ONLY_FILES, type PromptFile, textToSend, withoutMarkers } from "./prompt-files.ts";
import type { PromptSubmission } from "./prompt-input-context.ts";

/** What a composer submitted, as a run takes it; null when there is nothing in it. */
export function composerPrompt(submission: PromptSubmission): ComposerPrompt | null {
  const text = promptText(submission);
  return text ? { text, attachments: promptAttachments(submission.files) } : null;
}

/** The words with which a composer's content is sent. */
export function promptText({ text, files }: Readonly<{ text: string; files: readonly PromptFile[] }>): string {
  if (withoutMarkers(text).trim() === "") return files.length > 0 ? ONLY_FILES : "";
  return textToSend(text, withTypes(files)).trim();
}

export const promptAttachments = (files: readonly PromptFile[]): PromptAttachment[] =>
  withTypes(files).map(promptAttachment);

/** The type is part of how the text names a file, and has to be the one that is stored. */
const withTypes = (files: readonly PromptFile[]) =>
  files.map((file) => ({ ...file, mediaType: file.mediaType || mediaTypeFromFileName(file.filename) }));

function promptAttachment({ url, mediaType, filename, file }: PromptFile): PromptAttachment {
  const name = filename || "attachment";
  if (!file) throw new Error(`Could not read attachment: ${name}`);
  return { filename: name, mediaType, byteSize: file.size, url };
}
