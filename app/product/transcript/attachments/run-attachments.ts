/*
 * Keeps the list of what a run produced up to date for as long as the surrounding scope lives.
 * Reads start at setup, from the live reading, on a change of status and when the batch announces
 * this run; they all pass through `load`, which numbers them and lets just the newest answer in.
 */
import { onScopeDispose, shallowRef, watch } from "vue";
import type { ConversationRun } from "#shared/product/conversation.ts";
import type { RunAttachmentItem } from "#shared/product/run-attachment.ts";
import { hasEnded } from "#shared/product/run-status.ts";
import { withAttachmentTimeout } from "../../shell/services/workspace/attachment-timeout.ts";
import type { AttachmentsService } from "../../shell/services/workspace/attachments-service.ts";
import { SETTLE_MS, useLiveReading } from "./live-reading.ts";

/** What a run produced, read anew whenever there may be more. What can't be read leaves it as it was. */
export function useRunAttachments(
  runId: string,
  status: () => ConversationRun["status"],
  service: Pick<AttachmentsService, "runAttachments" | "batch">,
) {
  const items = shallowRef<readonly RunAttachmentItem[]>([]);
  const life = new AbortController();
  let newest = 0;

  async function load(
    read: (signal: AbortSignal) => Promise<readonly RunAttachmentItem[]>,
    signal = life.signal,
  ): Promise<void> {
    const number = ++newest;
    const produced = await read(signal).catch(() => null);
    // If read 1 answers after read 2 has begun, 1 is no longer `newest` and is ignored, even when
    // read 2 fails later. A failed read gives null, which keeps the old items.
    if (produced && number === newest && !signal.aborted) items.value = produced;
  }
  const loadShared = (signal?: AbortSignal) => load((given) => service.batch.load(runId, given), signal);
  const loadNow = () =>
    load((given) => withAttachmentTimeout((signal) => service.runAttachments(runId, { signal }), given));

  void loadShared();
  useLiveReading(() => [status()], loadShared);
  watch(status, (now, _before, onCleanup) => {
    void loadNow();
    if (!hasEnded(now)) return;
    // What the run produced may still be arriving when its status changes, hence one more read. A
    // further change or the end of the scope clears the timer.
    const settled = setTimeout(loadNow, SETTLE_MS);
    onCleanup(() => clearTimeout(settled));
  });
  const forget = service.batch.onChange((changed) => {
    if (changed === runId) void loadNow();
  });
  onScopeDispose(() => {
    life.abort();
    forget();
  });
  return items;
}
