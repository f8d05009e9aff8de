import { promptText } from "#lib/prompt-text.ts";

/** One of the texts beside this file. */
export function text(name: string, values?: Readonly<Record<string, string | number>>): string {
  return promptText(`agent-runs/run-sections/texts/${name}.md`, values);
}
