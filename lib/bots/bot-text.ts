import { promptText } from "#lib/prompt-text.ts";

/** One of the texts beside this file. */
export function botText(name: string, values?: Readonly<Record<string, string | number>>): string {
  return promptText(`bots/texts/${name}.md`, values);
}
