/** What a repository of a project may be called. */
export type RepositoryNames = {
  displayName: string | null;
  /** Its folder in the workspace. */
  workspaceDir: string | null;
  /** `owner/name`. */
  ghRepoFullName: string | null;
};

/** The repositories that a person or an agent may mean by the name. */
export function matchingRepoConfigs<Repo extends RepositoryNames>(repos: readonly Repo[], name: string): Repo[] {
  const wanted = name.trim().toLowerCase();
  return repos.filter(({ displayName, workspaceDir, ghRepoFullName }) =>
    [displayName, workspaceDir, ghRepoFullName, ghRepoFullName?.slice(ghRepoFullName.indexOf("/") + 1)].some(
      (known) => known?.toLowerCase() === wanted,
    ),
  );
}

/** The one repository of that name; null for none or several, which `repoMatchError` tells apart. */
export function matchRepoConfig<Repo extends RepositoryNames>(repos: readonly Repo[], name: string): Repo | null {
  const [match, other] = matchingRepoConfigs(repos, name);
  return match && !other ? match : null;
}

/** The refusal of a name that isn't exactly one repository's. */
export function repoMatchError(
  repos: readonly RepositoryNames[],
  name: string,
): { status: 400 | 404; message: string } {
  const known = repos.flatMap(({ ghRepoFullName, displayName }) => ghRepoFullName ?? displayName ?? []).join(", ");
  return matchingRepoConfigs(repos, name).length === 0
    ? { status: 404, message: `repo "${name}" is not part of this project — repos: ${known}` }
    : { status: 400, message: `repo "${name}" is ambiguous — use the full name; repos: ${known}` };
}

/** What the repositories of a project go by. */
export type ProjectNames = {
  name: string;
  slug: string;
  /** Where it lies, or null when that can't be confirmed. */
  folder: string | null;
  /** The folders of its repositories, "." for its own; null for its own alone. */
  repoDirs: readonly string[] | null;
};

export type RepoRefusal = ReturnType<typeof repoMatchError>;

/** The repository of a project that a person or an agent names: its folder, null for the project's own, and its label. */
export function matchProjectRepo(
  { name, slug, folder, repoDirs }: ProjectNames,
  wanted: string,
): { dir: string | null; label: string } | RepoRefusal {
  const labels = repoDirs?.length ? repoDirs : [name];
  const repos = labels.map((label) => ({ displayName: label, workspaceDir: null, ghRepoFullName: null }));
  const match = matchRepoConfig(repos, wanted)?.displayName;
  if (repoDirs?.length) {
    return match === undefined ? repoMatchError(repos, wanted) : { dir: match === "." ? null : match, label: match };
  }
  const otherNames = [slug, folder?.slice(folder.lastIndexOf("/") + 1), "."];
  const isOwn = otherNames.some((other) => other?.toLowerCase() === wanted.trim().toLowerCase());
  return match === undefined && !isOwn ? repoMatchError(repos, wanted) : { dir: null, label: name };
}
