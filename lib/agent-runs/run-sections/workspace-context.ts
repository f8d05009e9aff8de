/** A repository of a workspace, with its folder there. */
export type WorkspaceRepository = { dirName: string; fullName: string; branch?: string };

/** Tells an agent which repositories stand side by side in its workspace. */
export function buildFlatAgentsMd({ projectName, repos }: { projectName: string; repos: WorkspaceRepository[] }) {
  return [
    `# ${projectName}`,
    "",
    `This workspace contains ${repos.length} repositories:`,
    "",
    ...repos.map(entry),
    "",
  ].join("\n");
}

/** Tells an agent which repositories lie inside the one that it works in. */
export function buildContextAgentsMd({
  projectName,
  contextRepoFullName,
  extras,
}: {
  projectName: string;
  contextRepoFullName: string;
  extras: WorkspaceRepository[];
}): string {
  return [
    `# ${projectName}`,
    "",
    `> Root repository: ${contextRepoFullName} — you are inside this repository.`,
    "> The root and the additional repositories are writable: edit a file in the repository that owns it, and make commits, pushes and pull requests separately for each repository.",
    "> Keep nested repositories out of the root repository's commits.",
    "> The additional repositories are nested as sibling directories.",
    "",
    `This workspace contains ${extras.length + 1} repositories:`,
    "",
    `- \`./\` — ${contextRepoFullName}`,
    ...extras.map(entry),
    "",
  ].join("\n");
}

function entry({ dirName, fullName, branch }: WorkspaceRepository): string {
  return `- \`./${dirName}\` — ${fullName}${branch ? ` on branch \`${branch}\`` : ""}`;
}
