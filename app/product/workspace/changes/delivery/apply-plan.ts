/*
 * Compares a thread's copy with the person's folder while a dialog is open, and puts single
 * entries of the result into words. Each read clears plan and error first and then sets one of
 * them at most, so a reader never sees an old plan beside a new error. The label functions hold no
 * state and work on one entry at a time.
 */
import { type Ref, ref, shallowRef, watch } from "vue";
import type { ApplyPlanEntry, WorkspaceApplyPlan } from "#ipc/workspace.ts";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";
import type { DeliveryService } from "../../../shell/services/delivery/delivery-service.ts";
import { EXCLUSION_TEXTS } from "./exclusion-texts.ts";

type Plan = Extract<WorkspaceApplyPlan, { status: "ok" }>;

/** Whether the person can keep their version of a file that both changed. */
export function canKeep(entry: ApplyPlanEntry): boolean {
  // The other conflicts are about what occupies the path, such as a folder, so there is no version
  // of the file to choose.
  return entry.category === "conflict" && (entry.reason === "content" || entry.reason === "mode");
}

/** Compares the thread's copy with the person's folder each time the dialog opens. */
export function useApplyPlan(open: Readonly<Ref<boolean>>, service: Pick<DeliveryService, "plan">, threadId: string) {
  const plan = shallowRef<Plan | null>(null);
  const error = ref<string | null>(null);
  // Number of the latest read. If read 1 answers after read 2 began, 1 differs from 2 and its
  // reply or failure is dropped.
  let reads = 0;

  async function read(): Promise<void> {
    const mine = ++reads;
    plan.value = null;
    error.value = null;
    // Closing has counted as a read by now, so a reply still under way cannot fill the plan of a
    // closed dialog.
    if (!open.value) return;
    try {
      const reply = await service.plan(threadId);
      if (mine !== reads) return;
      if (reply.status === "not-materialized")
        error.value = "This thread has no workspace copy yet, so there is nothing to apply.";
      else if (reply.folder.state !== "available") error.value = reply.folder.message;
      else plan.value = reply;
    } catch (failure) {
      if (mine === reads) error.value = failureMessage(failure, "The folder could not be compared.");
    }
  }
  // A dialog that is already open at setup is read at once.
  watch(open, read, { immediate: true });
  return { plan, error, read };
}

const ACTIONS = { create: "Would be added", delete: "Would be deleted", update: "Would be updated" };
const UNVERIFIED = {
  "too-large": "Too large to compare",
  changing: "Changed while it was read",
  unreadable: "Could not be read",
};

/** What applying would do with a change, or why it would leave it. */
export function applyLabel(entry: ApplyPlanEntry): string {
  switch (entry.category) {
    case "clean":
      return ACTIONS[entry.action];
    case "already-applied":
      return "Same as this thread’s copy";
    case "conflict":
      return conflictLabel(entry);
    case "excluded":
      return EXCLUSION_TEXTS[entry.reason];
    case "unverified":
      return UNVERIFIED[entry.reason];
    case "folder-missing":
      return "Folder unavailable";
  }
}

function conflictLabel({ hint, reason }: Extract<ApplyPlanEntry, { category: "conflict" }>): string {
  const { base, copy, folder, lines } = hint;
  if (reason === "folder-directory") return "A folder is at this path in your folder";
  if (reason === "folder-blocked") return "A file is in the way in your folder";
  if (reason === "mode") return "Only the permissions differ";
  // The states decide from here, in this order. With no base and a file on both sides, the first
  // two checks fall through to "Added in both".
  if (folder.state === "absent") return "Deleted in your folder, changed in this thread";
  if (copy.state === "absent") return "Changed in your folder, deleted in this thread";
  if (base.state === "absent") return "Added in both, with different contents";
  if (!lines) return "Edited on both sides";
  return `Edited on both sides, on ${lines.overlapping ? "the same" : "different"} lines`;
}
