import type { SlashAction } from "../commands/slash-actions.ts";
import type { SlashCommand } from "../commands/slash-command.ts";

export type SlashItem = { key: string } & (
  | { kind: "command"; command: SlashCommand }
  | { kind: "action"; action: SlashAction }
);

/** A command as far as it is written. */
export type TypedCommand = { query: string; args: string | null };

export function typedCommand(text: string): TypedCommand | null {
  const [, query, args] = /^\/([^\s/]*)(?:\s(.*))?$/s.exec(text) ?? [];
  return query === undefined ? null : { query: query.toLowerCase(), args: args ?? null };
}

/** The commands and actions that can be meant, those whose own name begins so first. */
export function matchingItems(
  { query, args }: TypedCommand,
  commands: readonly SlashCommand[],
  actions: readonly SlashAction[],
): SlashItem[] {
  const items: SlashItem[] = [
    ...commands.map((command) => ({ key: `command:${command.slug}`, kind: "command" as const, command })),
    ...actions.map((action) => ({ key: `action:${action.slug}`, kind: "action" as const, action })),
  ];
  // With arguments behind it the name is settled.
  const least = args === null ? 1 : EXACT;
  return items
    .map((item) => ({ item, rank: rankOf(query, item) }))
    .filter(({ rank }) => rank >= least)
    .sort((one, other) => other.rank - one.rank)
    .map(({ item }) => item);
}

const EXACT = 5;

/** Whether the name of the command or action is written in full. */
export const isNamed = (item: SlashItem, query: string): boolean =>
  item.kind === "command"
    ? item.command.slug === query
    : item.action.slug === query || (item.action.aliases?.includes(query) ?? false);

function rankOf(query: string, item: SlashItem): number {
  const { slug, title } = item.kind === "command" ? item.command : item.action;
  const aliases = item.kind === "action" ? (item.action.aliases ?? []) : [];
  const name = title.toLowerCase();
  if (query === "") return 1;
  if (isNamed(item, query)) return EXACT;
  if (slug.startsWith(query)) return 4;
  if (aliases.some((alias) => alias.startsWith(query))) return 3;
  if (name.startsWith(query)) return 2;
  return slug.includes(query) || name.includes(query) ? 1 : 0;
}
