/** Counts a shape of an agent's messages that nothing translates, so that a change of its protocol shows. */
export function countUnhandled(counts: Map<string, number>, shape: string, longestKey: number): void {
  const key = shape.replace(/[^\w.-]/g, "_").slice(0, longestKey) || "unknown";
  counts.set(key, (counts.get(key) ?? 0) + 1);
}

/** The counts in the order of their names. */
export const eventCounts = (counts: ReadonlyMap<string, number>): Record<string, number> =>
  Object.fromEntries([...counts].sort(([a], [b]) => (a < b ? -1 : 1)));
