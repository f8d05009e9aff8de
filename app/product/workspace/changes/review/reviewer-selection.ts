/*
 * Holds the reviewers on offer and the keys chosen among them, and refreshes both through a
 * loader. Starting a load aborts one still under way, and only the load whose controller is in
 * `current` may write its outcome, so late answers and failures are dropped. Keys from the
 * previous list keep their state, and new keys start from `checked`.
 */
import { computed, ref, shallowRef } from "vue";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";

/** A view from which a review can look at the changes. */
export type ReviewerOption = {
  key: string;
  label: string;
  description: string;
  /** It takes part unless the person says otherwise. */
  checked: boolean;
};

/** Which reviewers the person wants. What they chose outlives another look at who there is. */
export function useReviewerSelection(loader: (options: { signal: AbortSignal }) => Promise<readonly ReviewerOption[]>) {
  const reviewers = shallowRef<readonly ReviewerOption[]>([]);
  const selected = shallowRef<readonly string[]>([]);
  const loading = ref(false);
  const error = ref<string | null>(null);
  let current: AbortController | null = null;

  function cancel(): void {
    current?.abort();
    current = null;
    loading.value = false;
  }

  async function load(): Promise<void> {
    cancel();
    const own = new AbortController();
    current = own;
    loading.value = true;
    error.value = null;
    try {
      const options = await loader({ signal: own.signal });
      if (current !== own) return;
      // Must be read before `reviewers` is replaced: afterwards each new key would count as known
      // and lose its default. A key that was gone for one load starts from its default again.
      const known = new Set(reviewers.value.map(({ key }) => key));
      const isWanted = ({ checked, key }: ReviewerOption) => (known.has(key) ? selected.value.includes(key) : checked);
      selected.value = options.filter(isWanted).map(({ key }) => key);
      reviewers.value = options;
    } catch (failure) {
      if (current === own) error.value = failureMessage(failure, "Could not load reviewers.");
    }
    // Without the check, a replaced load would abort its successor here.
    if (current === own) cancel();
  }

  return {
    reviewers,
    selected,
    loading,
    error,
    hasReviewers: computed(() => reviewers.value.length > 0),
    load,
    cancel,
    setChecked(key: string, checked: boolean): void {
      const others = selected.value.filter((other) => other !== key);
      selected.value = checked ? [...others, key] : others;
    },
  };
}
