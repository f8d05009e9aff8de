const DEPENDENCY_AND_BUILD_FOLDERS = [
  "node_modules",
  ".pnpm-store",
  ".next",
  ".nuxt",
  ".output",
  ".nitro",
  ".svelte-kit",
  "dist",
  "build",
  ".turbo",
  ".cache",
  ".parcel-cache",
  ".venv",
  "venv",
  "__pycache__",
  "target",
];

/** What no repository of a thread takes in, whatever its own ignore rules say: patterns in Git's own form. */
export const GLOBAL_GITIGNORE_CONTENT = globalGitignore([]);

/** The same with patterns that make exceptions. These never let in local settings and secrets. */
export function globalGitignore(exceptions: readonly string[]): string {
  return `# Dependencies, build output and caches
${DEPENDENCY_AND_BUILD_FOLDERS.map((name) => `${name}/`).join("\n")}
*.pyc
*.log
${exceptions.map((pattern) => `${pattern}\n`).join("")}
# What the application keeps in a workspace
.tarn/

# Local settings and secrets
.env
.env.*
!.env.example
!.env.sample
!.env.template
`;
}

const dependencyAndBuildFolders: ReadonlySet<string> = new Set(DEPENDENCY_AND_BUILD_FOLDERS);

export function isDependencyOrBuildFolder(name: string): boolean {
  return dependencyAndBuildFolders.has(name);
}

/** The names of build output that projects also give to folders of their own. */
export const AMBIGUOUS_FOLDER_NAMES: readonly string[] = ["dist", "build", "target"];

/** Whether a file's name says that it holds local settings and secrets, as opposed to an example of them. */
export function isEnvFile(name: string): boolean {
  return /^\.env(?!\.(?:example|sample|template)$)(?:\..*)?$/is.test(name);
}
