/** The parts of an address's path, or null for one that names no file. A slash within a part would name another folder. */
export function decodedParts(path: string): string[] | null {
  try {
    const parts = path.split("/").map(decodeURIComponent);
    return parts.every((part) => part && !part.includes("/")) ? parts : null;
  } catch {
    return null;
  }
}
