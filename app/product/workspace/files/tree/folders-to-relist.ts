export const parentFolder = (path: string): string => path.slice(0, Math.max(0, path.lastIndexOf("/")));

/** The listed folders in which something changed; null when the whole tree has to be listed again. */
export function foldersToRelist(
  changed: readonly string[],
  listed: ReadonlyMap<string, readonly { name: string }[]>,
): ReadonlySet<string> | null {
  const root = listed.get("");
  if (!root || changed.length === 0) return null;
  const folders = new Set<string>();
  for (const path of changed) {
    if (path === "" || path === "." || path.startsWith("/") || path.startsWith("..")) return null;
    const [first, ...rest] = path.split("/");
    // A folder that is new at the top.
    if (rest.length > 0 && !root.some(({ name }) => name === first)) return null;
    let folder = parentFolder(path);
    while (folder !== "" && !listed.has(folder)) folder = parentFolder(folder);
    folders.add(folder);
  }
  return folders;
}
