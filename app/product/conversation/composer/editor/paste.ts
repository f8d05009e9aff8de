import { PROMPT_MAX } from "#ipc/runs.ts";
import type { PromptInputContext } from "../input/prompt-input-context.ts";
import { isLargePaste, normalizePastedText, pastedTextFile } from "./pasted-text.ts";

/** What a paste or a drop brings: its files are attached, and so is a text too long to go on writing in. */
export function takePasted(data: DataTransfer | null, prompt: PromptInputContext): { text: string; hasFiles: boolean } {
  const text = normalizePastedText(data?.getData("text/plain") ?? "");
  // Tables and documents bring a picture of themselves beside their text.
  const isRichText = text !== "" && data!.types.includes("text/html");
  const files = isRichText ? [] : [...(data?.files ?? [])];
  if (files.length > 0) {
    prompt.addFiles(files);
    return { text: "", hasFiles: true };
  }
  const isAttached = isLargePaste(text) && prompt.addFiles([pastedTextFile(text)]).length > 0;
  // Written out it could never be sent.
  const isLost = !isAttached && text.length > PROMPT_MAX;
  return { text: isAttached || isLost ? "" : text, hasFiles: isAttached };
}
