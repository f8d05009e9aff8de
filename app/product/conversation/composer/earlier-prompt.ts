import type { AttachmentContent } from "#shared/product/prompt-attachments.ts";
import { unlessAborted } from "#shared/waiting.ts";
import { type PromptFile, remapAttachmentMarkers, storedPromptFiles } from "./input/prompt-files.ts";
import type { PromptInputContext } from "./input/prompt-input-context.ts";
import { escaped } from "./submit-path.ts";

/** A prompt that a run was given before. Its files are still with the controller. */
export type EarlierPrompt = { runId: string; prompt: string; attachments: readonly { id: string }[] };

export type LoadAttachment = (
  reference: { queryId: string; attachmentId: string },
  options: { signal: AbortSignal },
) => Promise<AttachmentContent>;

export const NOT_REUSABLE = "One or more attachments could not be reused.";
export const REUSE_FAILED = "Could not reuse this prompt.";

/** Fetches the files of an earlier prompt, and gives up as soon as the signal says so. */
export async function loadEarlierFiles(
  { runId, attachments }: EarlierPrompt,
  load: LoadAttachment,
  signal: AbortSignal,
): Promise<PromptFile[]> {
  const loading = attachments.map(({ id }) => load({ queryId: runId, attachmentId: id }, { signal }));
  const contents = await unlessAborted(Promise.all(loading), signal, () => {
    throw signal.reason;
  });
  return storedPromptFiles({ text: "", attachments: contents }).files;
}

/** Writes an earlier prompt with its files into a composer; a composer that does not take them all stays without. */
export function writeEarlierPrompt(composer: PromptInputContext, prompt: string, files: readonly PromptFile[]): void {
  const added = composer.addFiles(files.map(({ file }) => file!));
  if (added.length < files.length) {
    for (const { id } of added) composer.removeFile(id);
    throw new Error(NOT_REUSABLE);
  }
  composer.setTextInput(escaped(remapAttachmentMarkers(prompt, files, added)));
}
