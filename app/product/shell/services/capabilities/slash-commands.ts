import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";

/** A command that the person can write in place of a prompt's text. */
export type SlashCommand = {
  /** What follows the `/`. */
  slug: string;
  title: string;
  description: string;
  category: string;
  argumentHint: string;
} & (
  | { source: "skill"; skillSlug: string }
  | { source: "saved-prompt"; prompt: string }
  | { source: "repo"; path: string; repoFullName: string }
);

/** The thread or the project for which a prompt is written. */
export type CommandScope = { threadId?: string | undefined; projectId?: string | undefined };

/** The commands that the person's skills and saved prompts give, and the files of the repositories at hand. */
export async function listSlashCommands(
  bridge: WindowBridge,
  scope: CommandScope | undefined,
  options?: { signal?: AbortSignal | undefined },
): Promise<SlashCommand[]> {
  // A list that can't be read doesn't hide the other one.
  const [skills, prompts, files] = await Promise.allSettled([
    callOperation(bridge, "skills.list", {}, options),
    callOperation(bridge, "savedPrompts.list", {}, options),
    listCommandFiles(bridge, scope, options),
  ]);
  if (skills.status === "rejected" && prompts.status === "rejected") throw prompts.reason;
  const ofSkills = itemsOf(skills)
    .filter(({ enabled }) => enabled)
    .map(
      ({ slug, name, description }): SlashCommand => ({
        slug,
        title: name,
        description,
        source: "skill",
        category: "Skills",
        argumentHint: "[instructions]",
        skillSlug: slug,
      }),
    );
  const ofPrompts = itemsOf(prompts).map(
    ({ name, prompt }): SlashCommand => ({
      slug: commandSlug(name),
      title: name,
      description: prompt.trim().split("\n", 1)[0]!,
      source: "saved-prompt",
      category: "Saved prompts",
      argumentHint: "[additions]",
      prompt,
    }),
  );
  const ofFiles = itemsOf(files).map(
    ({ name, description, path, repository }): SlashCommand => ({
      slug: commandSlug(name),
      title: name,
      description: description || path,
      source: "repo",
      category: "Project commands",
      argumentHint: "[additions]",
      path,
      repoFullName: repository,
    }),
  );
  const byName = new Map<string, SlashCommand>();
  // A name without a letter makes no command, and of several the first is meant.
  for (const command of [...ofSkills, ...ofPrompts, ...ofFiles])
    if (command.slug && !byName.has(command.slug)) byName.set(command.slug, command);
  return [...byName.values()];
}

async function listCommandFiles(
  bridge: WindowBridge,
  { projectId, threadId }: CommandScope = {},
  options?: { signal?: AbortSignal | undefined },
) {
  if (threadId) return callOperation(bridge, "projects.commands", { threadId }, options);
  return projectId ? callOperation(bridge, "projects.commands", { projectId }, options) : [];
}

const itemsOf = <Item>(list: PromiseSettledResult<Item[]>): Item[] => (list.status === "fulfilled" ? list.value : []);

/** A name as one word that can follow the `/`, in the letters of any script. */
export function commandSlug(name: string): string {
  return name
    .normalize("NFC")
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}:_-]+/gu, "-")
    .replace(/-{2,}/g, "-")
    .replace(/^[-:]+|[-:]+$/g, "");
}
