/** Folders that tools make. A project may have one of its own all the same, and then its Git rules can say so. */
const GENERATED_FOLDERS = [
  "node_modules",
  ".pnpm-store",
  ".next",
  ".nuxt",
  ".output",
  ".nitro",
  ".svelte-kit",
  ".turbo",
  ".cache",
  ".parcel-cache",
  ".venv",
  "venv",
  "__pycache__",
];

/** Names of build output that projects often give to folders of their own. */
const OUTPUT_FOLDERS = ["dist", "build", "target"];

/**
 * What a repository of a thread leaves out while the project's own ignore rules don't say otherwise: patterns in Git's
 * own form.
 */
export const GLOBAL_GITIGNORE_CONTENT = gitignore([...GENERATED_FOLDERS.map((name) => `${name}/`), "*.pyc"]);

/** The same for a folder without Git, where nothing tells build output and logs from the project's own files. */
export const PLAIN_FOLDER_GITIGNORE = gitignore([
  ...[...GENERATED_FOLDERS, ...OUTPUT_FOLDERS].map((name) => `${name}/`),
  "*.pyc",
  "*.log",
]);

function gitignore(generated: readonly string[]): string {
  return `# Dependencies, build output and caches
${generated.join("\n")}

# What macOS leaves in folders
.DS_Store
._*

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

export function isGeneratedFolder(name: string): boolean {
  return GENERATED_FOLDERS.includes(name);
}

export function isDependencyOrBuildFolder(name: string): boolean {
  return isGeneratedFolder(name) || OUTPUT_FOLDERS.includes(name);
}

/** Whether a file's name says that it holds local settings and secrets, as opposed to an example of them. */
export function isEnvFile(name: string): boolean {
  return /^\.env(?!\.(?:example|sample|template)$)(?:\..*)?$/is.test(name);
}
