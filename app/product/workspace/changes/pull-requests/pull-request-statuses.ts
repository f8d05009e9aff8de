import { type Ref, shallowReactive, watch } from "vue";
import type { PullRequestStatus } from "#ipc/delivery.ts";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";

/** How long it holds what GitHub said, and how long while checks run there or GitHub gave no answer. */
const FRESH_MS = 60_000;
const BUSY_MS = 20_000;
/** The same while GitHub works out whether there are conflicts. Each time it takes longer this doubles. */
const UNDETERMINED_MS = 3_000;
const POLL_MS = 3_000;

/** One of the thread's open pull requests. */
export type OpenItem = { repoDir: string; number: number };
export type StatusEntry = { loading: boolean; error: string | null; status: PullRequestStatus | null };
/** The last read, and how often in a row GitHub was still working it out. */
type Read = { at: number; holdsMs: number; undetermined: number };

type StatusesOptions = {
  openItems: Readonly<Ref<readonly OpenItem[]>>;
  fetchStatus(item: OpenItem): Promise<PullRequestStatus>;
  /** One of them is not open any more. */
  onChanged(): void;
  /** Whether the person can see them. */
  active: Readonly<Ref<boolean>>;
  now?: () => number;
};

const keyOf = ({ repoDir, number }: OpenItem) => `${repoDir}#${number}`;

/** What GitHub says of a thread's open pull requests, asked again as often as it may have changed while it is shown. */
export function usePullRequestStatuses(options: StatusesOptions) {
  const { active, fetchStatus, onChanged, openItems, now = Date.now } = options;
  const statuses = shallowReactive(new Map<string, StatusEntry>());
  const reads = new Map<string, Read>();
  let batch: Promise<void> | null = null;

  /** Answers whether it is still open. */
  async function read(item: OpenItem): Promise<boolean> {
    const key = keyOf(item);
    const { status: last = null } = statuses.get(key) ?? {};
    statuses.set(key, { loading: true, error: null, status: last });
    let entry: StatusEntry;
    try {
      entry = { loading: false, error: null, status: await fetchStatus(item) };
    } catch (failure) {
      entry = { loading: false, error: failureMessage(failure, "GitHub did not answer."), status: last };
    }
    // It may have been closed meanwhile.
    if (!statuses.has(key)) return true;
    statuses.set(key, entry);
    const undetermined = isUndetermined(entry) ? (reads.get(key)?.undetermined ?? 0) + 1 : 0;
    reads.set(key, { at: now(), holdsMs: holdsMs(entry, undetermined), undetermined });
    return entry.status?.state !== "closed";
  }

  /** Asks about all whose last answer is old. Whoever asks meanwhile joins in. Never fails. */
  function refreshOpen(): Promise<void> {
    const due = openItems.value.filter((item) => {
      const last = reads.get(keyOf(item));
      return !last || now() - last.at >= last.holdsMs;
    });
    if (batch || due.length === 0) return batch ?? Promise.resolve();
    batch = Promise.all(due.map(read)).then((open) => {
      batch = null;
      if (open.includes(false)) onChanged();
    });
    return batch;
  }

  watch(openItems, (items) => {
    const keys = new Set(items.map(keyOf));
    for (const key of [...statuses.keys()].filter((known) => !keys.has(known))) {
      statuses.delete(key);
      reads.delete(key);
    }
    if (active.value) void refreshOpen();
  });
  watch(
    active,
    (isActive, _, onCleanup) => {
      if (!isActive) return;
      void refreshOpen();
      const timer = setInterval(refreshOpen, POLL_MS);
      onCleanup(() => clearInterval(timer));
    },
    { immediate: true },
  );

  return { statusEntry: (item: OpenItem) => statuses.get(keyOf(item)), refreshOpen };
}

function isUndetermined({ status }: StatusEntry): boolean {
  return status?.state === "open" && status.mergeable === null;
}

function holdsMs({ error, status }: StatusEntry, undetermined: number): number {
  if (error) return BUSY_MS;
  if (undetermined > 0) return Math.min(FRESH_MS, UNDETERMINED_MS * 2 ** (undetermined - 1));
  return status?.state === "open" && status.checks.pending > 0 ? BUSY_MS : FRESH_MS;
}
