import type { StorageWorkspace } from "#ipc/storage.ts";
import { sizesText } from "./sizes-text.ts";

/** Copies that can be reclaimed, which have no reason, or that all can't for the same one. */
type CopyGroup = { reason: string | null; copies: StorageWorkspace[] };

/** What the person can reclaim comes first, in each group the largest. Copies that take nothing are left out. */
export function copyGroups(workspaces: readonly StorageWorkspace[]): CopyGroup[] {
  const copies = workspaces
    .filter((copy) => copy.error !== null || bytesOf(copy) > 0)
    .sort((one, other) => bytesOf(other) - bytesOf(one));
  return Array.from(
    Map.groupBy(copies, ({ blocked }) => blocked),
    ([reason, copies]) => ({ reason, copies }),
  ).sort((one, other) => Number(one.reason !== null) - Number(other.reason !== null));
}

export function copyText({ bytes, dockerBytes, projectName, recoveryBytes }: StorageWorkspace): string {
  return `${projectName} · ${sizesText({ bytes: bytes + recoveryBytes, dockerBytes })}`;
}

function bytesOf({ bytes, dockerBytes, recoveryBytes }: StorageWorkspace): number {
  return bytes + dockerBytes + recoveryBytes;
}
