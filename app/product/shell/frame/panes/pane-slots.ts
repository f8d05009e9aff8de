/**
 * Which thread pages stay mounted: those on screen, then the tabs seen last, up to the limit. Tabs in `held` stay
 * besides, and do not count. A page keeps its place in the list, since moving it would reload its frames. `stamps` says
 * how recently each was shown.
 */
export function retainPaneSlots(
  current: readonly string[],
  shown: readonly string[],
  tabs: readonly string[],
  stamps: Map<string, number>,
  limit: number,
  held: ReadonlySet<string> = new Set(),
): string[] {
  const top = Math.max(0, ...stamps.values());
  for (const [index, id] of shown.entries()) stamps.set(id, top + index + 1);

  const hidden = current.filter((id) => !shown.includes(id) && tabs.includes(id));
  const counts = (id: string) => !held.has(id);
  const recent = hidden
    .filter(counts)
    .sort((one, other) => (stamps.get(other) ?? 0) - (stamps.get(one) ?? 0))
    .slice(0, Math.max(0, limit - shown.filter(counts).length));
  const kept = new Set([...shown, ...recent, ...hidden.filter((id) => held.has(id))]);
  const slots = [...current.filter((id) => kept.has(id)), ...shown.filter((id) => !current.includes(id))];
  for (const id of stamps.keys()) if (!slots.includes(id)) stamps.delete(id);
  return slots;
}
