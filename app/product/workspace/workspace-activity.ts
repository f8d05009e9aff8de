import { computed, type Ref, ref, watch } from "vue";
import type { FileChange } from "#shared/events/progress.ts";
import type { TranscriptState } from "#shared/events/transcript-state.ts";

export type WorkspaceActivity = {
  /** Grows whenever the files of the workspace may have changed. */
  version: Readonly<Ref<number>>;
  /** The version that came with the last word of a file's change; 0 for a file that nobody spoke of. */
  changedAt(path: string): number;
  /** An agent is at work. */
  isWorking: Readonly<Ref<boolean>>;
  /** Says that the person changed files. */
  touch(...paths: readonly string[]): void;
};

/** Follows what agents do, for those who show its outcome: every answer of a tool may stand for changed files. */
export function followActivity(
  streamingRunIds: Readonly<Ref<ReadonlySet<string>>>,
  stateFor: (runId: string) => TranscriptState | undefined,
): WorkspaceActivity {
  const version = ref(0);
  const changed = new Map<string, number>();
  const seen = new WeakSet<FileChange>();
  const states = computed(() => [...streamingRunIds.value].map(stateFor));
  const changes = computed(() => states.value.flatMap((state) => state?.fileChanges ?? []));
  /** One number for all that was told, which does not move while agents only talk. */
  const told = computed(() => {
    let sum = states.value.length;
    for (const { additions, deletions } of changes.value) sum += 1 + additions + deletions;
    for (const state of states.value) for (const { result } of state?.tools.values() ?? []) if (result) sum++;
    return sum;
  });

  watch(told, () => {
    version.value++;
    for (const change of changes.value) {
      if (!seen.has(change)) changed.set(change.path, version.value);
      seen.add(change);
    }
  });
  return {
    version,
    isWorking: computed(() => streamingRunIds.value.size > 0),
    changedAt: (path) => changed.get(path) ?? 0,
    touch(...paths) {
      version.value++;
      for (const path of paths) changed.set(path, version.value);
    },
  };
}
