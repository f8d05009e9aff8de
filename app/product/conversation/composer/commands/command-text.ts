import { type PromptFile, textToSend, withoutMarkers } from "../input/prompt-files.ts";

const FILES_FIRST = /^(?:\s*\{\{attachment:[^}]+\}\}\s*)+/;

/** A prompt with the files and blanks that it begins with behind everything else, so that a command after them is one. */
function commandFirst(text: string): string {
  const [files = ""] = FILES_FIRST.exec(text) ?? [];
  return files ? `${text.slice(files.length)} ${files.trimStart()}` : text.trimStart();
}

/** What a composer's text says to a reader of commands: without its files, and without blanks around it. */
export const commandText = (text: string): string => withoutMarkers(commandFirst(text)).trimEnd();

/** What follows the name of a command, with its files where they stand. */
export const behindCommand = (text: string): string =>
  commandFirst(text)
    .replace(/^\/[^\s{]*/, "")
    .trimStart();

/** What follows a command, with the files named. */
export const commandArguments = (text: string, files: readonly PromptFile[]): string =>
  textToSend(behindCommand(text), files).trim();
