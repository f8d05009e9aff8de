/** Longer than any command takes, for callers that keep a tab over several and then die. */
const LEASE_MS = 10 * 60_000;

/** Stands for every tab of the preview. */
const ALL = "*";

export type PreviewLease = {
  /** The preview of one thread in one window. */
  preview: string;
  /** Null takes the whole preview. */
  tabId: string | null;
  owner: string;
};

/** Sees to it that two agents never drive the same tab at once. */
export class PreviewLeases {
  readonly #holders = new Map<string, Map<string, { owner: string; until: number }>>();

  acquire({ preview, tabId, owner }: PreviewLease): boolean {
    const holders = this.#holdersOf(preview);
    if (holders.has(ALL) || (tabId === null ? holders.size > 0 : holders.has(tabId))) return false;
    this.#holders.set(preview, holders.set(tabId ?? ALL, { owner, until: Date.now() + LEASE_MS }));
    return true;
  }

  check({ preview, tabId, owner }: PreviewLease): boolean {
    return this.#holdersOf(preview).get(tabId ?? ALL)?.owner === owner;
  }

  release(lease: PreviewLease): boolean {
    const isHeld = this.check(lease);
    const holders = this.#holdersOf(lease.preview);
    if (isHeld) holders.delete(lease.tabId ?? ALL);
    if (holders.size === 0) this.#holders.delete(lease.preview);
    return isHeld;
  }

  #holdersOf(preview: string) {
    const holders = this.#holders.get(preview) ?? new Map<string, { owner: string; until: number }>();
    for (const [tab, { until }] of holders) if (until <= Date.now()) holders.delete(tab);
    return holders;
  }
}
