import { commandSlug } from "../../../shell/services/capabilities/slash-commands.ts";
import type { SlashCommand } from "./slash-command.ts";

type Named = { slug: string; aliases?: readonly string[] };

export type SlashInput<Action> =
  | { kind: "prompt"; text: string; command?: SlashCommand }
  | { kind: "action"; action: Action; args: string }
  /** It names nothing, and must not reach an agent. */
  | { kind: "unknown"; word: string };

/** The word after `/`, and what follows it. */
export function splitCommand(text: string): { word: string; args: string } {
  const [, word = "", args = ""] = /^\/(\S*)(.*)$/s.exec(text) ?? [];
  return { word, args: args.trim() };
}

/** What a composer's text asks for: a prompt, a command that stands for one, or something that the window does itself. */
export function parseSlashInput<Action extends Named>(
  text: string,
  commands: readonly SlashCommand[],
  actions: readonly Action[],
): SlashInput<Action> {
  if (!text.startsWith("/")) return { kind: "prompt", text };
  // The way to write a prompt that does begin with a slash.
  if (text.startsWith("//")) return { kind: "prompt", text: text.slice(1) };
  const { word, args } = splitCommand(text);
  if (!word) return { kind: "unknown", word };
  // A path.
  if (word.includes("/")) return { kind: "prompt", text };

  const name = word.toLowerCase();
  const command = commands.find(({ slug }) => slug === name || slug === commandSlug(word));
  if (command) return { kind: "prompt", text, command };
  const action = actions.find(({ slug, aliases = [] }) => slug === name || aliases.includes(name));
  return action ? { kind: "action", action, args } : { kind: "unknown", word };
}
