import { computed, type Ref, ref, watch } from "vue";
import type { TranscriptState } from "#shared/events/transcript-state.ts";

export type WorkspaceActivity = {
  /** Grows whenever the files of the workspace may have changed. */
  version: Readonly<Ref<number>>;
  /** An agent is at work, and may change files without telling. */
  working: Readonly<Ref<boolean>>;
  /** Says that the person changed files. */
  touch(): void;
};

/** Follows what agents do, for those who show its outcome: every answer of a tool may stand for changed files. */
export function followActivity(
  streamingRunIds: Readonly<Ref<ReadonlySet<string>>>,
  stateFor: (runId: string) => TranscriptState | undefined,
): WorkspaceActivity {
  const version = ref(0);
  const answers = computed(() => {
    let count = 0;
    for (const runId of streamingRunIds.value) {
      const state = stateFor(runId);
      count += state?.fileChanges.length ?? 0;
      for (const { result } of state?.tools.values() ?? []) if (result) count++;
    }
    return count;
  });
  watch([answers, () => streamingRunIds.value.size], () => version.value++);
  return {
    version,
    working: computed(() => streamingRunIds.value.size > 0),
    touch(): void {
      version.value++;
    },
  };
}
