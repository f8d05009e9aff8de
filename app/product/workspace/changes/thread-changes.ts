/*
 * Builds one list of a thread's changes and shares it by injection, together with the whitespace
 * setting, with the components below the one that provides it. `useThreadChanges` needs such an
 * ancestor: without one it gives undefined, whatever its type says. A watcher copies the total and
 * the lines into the state of the "changes" tool.
 */
import { useLocalStorage } from "@vueuse/core";
import { type InjectionKey, inject, onScopeDispose, provide, watchEffect } from "vue";
import { useProductServices } from "../../shell/services/host/product-services.ts";
import type { ThreadWorkspace } from "../thread-workspace.ts";
import { useChangeList } from "./change-list.ts";
import { createDiffer } from "./differ.ts";

type ThreadChanges = ReturnType<typeof createThreadChanges>;
const threadChangesKey: InjectionKey<ThreadChanges> = Symbol("tarn.thread-changes");

/** Follows what the thread changed for all of its tools, and counts it where the tool is only named. */
export function provideThreadChanges(workspace: ThreadWorkspace): void {
  provide(threadChangesKey, createThreadChanges(workspace));
}

export const useThreadChanges = (): ThreadChanges => inject(threadChangesKey)!;

function createThreadChanges({ threadId, pane, activity, toolStates }: ThreadWorkspace) {
  const { capabilities } = useProductServices();
  const changesService = capabilities.use("workspace.changes", { kind: "thread", threadId });
  if (!changesService.supported) throw new Error("This host has no workspace.");

  // Ties the differ to the calling scope: disposing of the scope aborts the signal that the differ
  // was given.
  const end = new AbortController();
  onScopeDispose(() => end.abort());
  const ignoreWhitespace = useLocalStorage("tarn-local:diff-ignore-whitespace", false);
  const changes = useChangeList({
    service: changesService.service,
    threadId,
    differ: createDiffer(end.signal),
    ignoreWhitespace,
    activity,
    active: pane.visible,
  });

  // Until the list is ready the count is undefined and not 0, which keeps "not known yet" apart
  // from "no changes".
  watchEffect(() => {
    const { value } = changes.list;
    toolStates.set("changes", {
      count: value.state === "ready" ? value.list.counts.total : undefined,
      lines: changes.lines.value,
    });
  });

  return { changes, ignoreWhitespace };
}
