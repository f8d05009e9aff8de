/** Somebody whose answer a topic still expects. */
export type WaitingOn = {
  id: string;
  kind: "bot" | "human";
  botSlug: string | null;
  userId: string | null;
  /** The answer is being worked on. */
  working: boolean;
  /** The run that works on it. */
  runId?: string | undefined;
};

/** The entries of one kind, each bot and person once: by what says most of them, an answer under way before a summons. */
export function mergeWaiting(waitingOn: readonly WaitingOn[], kind: WaitingOn["kind"]): WaitingOn[] {
  const merged = new Map<string, WaitingOn>();
  for (const entry of waitingOn.filter((one) => one.kind === kind)) {
    const key = (kind === "bot" ? entry.botSlug : entry.userId) ?? `:${entry.id}`;
    const known = merged.get(key);
    if (!known || (entry.working && !known.working)) merged.set(key, entry);
  }
  return [...merged.values()];
}
