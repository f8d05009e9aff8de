import { realpath, stat } from "node:fs/promises";
import { isAbsolute, relative, sep } from "node:path";

/** The regular file at a path, which must truly lie in the folder: links are followed before it is judged. */
export async function fileInside(folder: string, path: string): Promise<{ path: string; size: number } | null> {
  try {
    const [root, file] = await Promise.all([realpath(folder), realpath(path)]);
    const inside = relative(root, file);
    if (!inside || inside === ".." || inside.startsWith(`..${sep}`) || isAbsolute(inside)) return null;
    const info = await stat(file);
    return info.isFile() ? { path: file, size: info.size } : null;
  } catch {
    // It is missing, or nothing that can be read.
    return null;
  }
}
