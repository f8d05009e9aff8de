/**
 * Which thread pages stay mounted: those on screen, then the tabs seen last, up to the limit. A page keeps its place
 * in the list, since moving it would reload its frames. `stamps` says how recently each was shown.
 */
export function retainPaneSlots(
  current: readonly string[],
  shown: readonly string[],
  tabs: readonly string[],
  stamps: Map<string, number>,
  limit: number,
): string[] {
  const top = Math.max(0, ...stamps.values());
  for (const [index, id] of shown.entries()) stamps.set(id, top + index + 1);

  const hidden = current
    .filter((id) => !shown.includes(id) && tabs.includes(id))
    .sort((one, other) => (stamps.get(other) ?? 0) - (stamps.get(one) ?? 0))
    .slice(0, Math.max(0, limit - shown.length));
  const slots = [
    ...current.filter((id) => shown.includes(id) || hidden.includes(id)),
    ...shown.filter((id) => !current.includes(id)),
  ];
  for (const id of stamps.keys()) if (!slots.includes(id)) stamps.delete(id);
  return slots;
}
