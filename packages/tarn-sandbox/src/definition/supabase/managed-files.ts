/** What a preset keeps in the workspace, by paths in the container. */
export type ManagedFiles = {
  files: { path: string; content: string }[];
  /** Dotenv files that are the project's own but for these variables. */
  envFiles: { path: string; values: Record<string, string> }[];
};
