import type { FolderPreflight } from "#ipc/projects.ts";

export type EnvFile = FolderPreflight["envFiles"][number];

/** What the files that come along with every copy sum up to, in one line. */
export function envFilesSummary(state: {
  files: readonly EnvFile[];
  truncated?: boolean | undefined;
  loading?: boolean | undefined;
  error?: string | null | undefined;
}): string {
  const { files, truncated, loading, error } = state;
  if (loading) return "Local files · looking in your folder…";
  if (error) return "Local files · unavailable";
  const word = files.length === 1 && !truncated ? "local file" : "local files";
  return `${files.length}${truncated ? "+" : ""} ${word} · copied into each run`;
}

/** For a column of small files: "512 B", "12.0 KB". */
export function fileSize(bytes: number): string {
  return bytes < 1_024 ? `${bytes} B` : `${(bytes / 1_024).toFixed(1)} KB`;
}
