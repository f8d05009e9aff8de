import { useEventListener } from "@vueuse/core";
import { computed, type Ref, ref, watch } from "vue";
import { type DraftRecord, draftRecords } from "./draft-records.ts";

export type ListedDraft = DraftRecord & { slotKey: string };

const MOST = 10;

/** Everything that the person has begun to write and not sent, in any window, the newest first. */
export function usePromptDrafts(scopeKey: Readonly<Ref<string | null>>) {
  /** Rises when the storage has to be read anew. */
  const changes = ref(0);
  const refresh = () => {
    changes.value++;
  };
  watch(scopeKey, refresh);
  useEventListener("storage", ({ key }) => {
    if (scopeKey.value !== null && draftRecords.concerns(scopeKey.value, key)) refresh();
  });
  useEventListener("focus", refresh);

  return {
    drafts: computed((): ListedDraft[] => {
      void [changes.value, draftRecords.arrivals.value];
      const scope = scopeKey.value;
      if (scope === null) return [];
      return draftRecords
        .slots(scope)
        .flatMap((slotKey) => {
          const record = draftRecords.read(scope, slotKey);
          return record ? { ...record, slotKey } : [];
        })
        .sort((one, other) => other.editedAt - one.editedAt)
        .slice(0, MOST);
    }),
    refresh,
  };
}
