import { z } from "zod";

/** A repository's name on its host. Its last part becomes a folder, so it must be able to be one. */
const fullName = z.string().regex(/^[A-Za-z0-9_.-]+\/(?!\.{1,2}$|\.git$)[A-Za-z0-9_.-]+$/i);

const repo = z.object({
  ghRepoId: z.number(),
  ghRepoFullName: fullName,
  /** It is the root of the workspace. */
  isContext: z.boolean().default(false),
  sortOrder: z.number().optional(),
  /** The apps file for a repository that brings none. */
  appsYmlOverride: z.string().optional(),
});

const seedFile = z.object({
  template: z.object({
    slug: z.string().regex(/^[a-z0-9][a-z0-9-]{0,99}$/),
    name: z.string().min(1).max(200),
    description: z.string().nullable().default(null),
    agentsMd: z.string().optional(),
    examplePrompts: z.unknown().optional().transform(readablePrompts),
    isPublished: z.boolean().default(false),
  }),
  repos: z
    .array(repo)
    .transform((repos) => repos.map((each, index) => ({ ...each, sortOrder: each.sortOrder ?? index }))),
});

/** A template as the application works with it. */
export type SeedTemplate = z.output<typeof seedFile>["template"] & { repos: SeedRepo[] };
export type SeedRepo = z.output<typeof seedFile>["repos"][number];

/** Reads a seed file and fills in what it leaves out. */
export function normalizeSeedTemplate(file: unknown): SeedTemplate {
  const { template, repos } = seedFile.parse(file);
  return { ...template, repos };
}

/** The templates that people are offered, by name. */
export function publishedSeedTemplates(files: readonly unknown[]): SeedTemplate[] {
  return files
    .map(normalizeSeedTemplate)
    .filter(({ isPublished }) => isPublished)
    .map((template) => ({ ...template, repos: template.repos.toSorted((a, b) => a.sortOrder - b.sortOrder) }))
    .sort((a, b) => a.name.localeCompare(b.name, "en"));
}

function readablePrompts(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  return value.filter((prompt): prompt is string => typeof prompt === "string" && prompt.trim() !== "");
}
