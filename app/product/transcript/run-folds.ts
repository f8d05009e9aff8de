import {
  computed,
  type InjectionKey,
  inject,
  provide,
  type Ref,
  shallowReactive,
  type WritableComputedRef,
  watch,
} from "vue";

/** What find wants to be seen, within the folds of one run. */
export type RevealRequest = {
  /** Counts the requests, so that the same one can come again. */
  seq: number;
  runId: string;
  /** The folded parts that hold the text: reasoning, or outermost calls. */
  reveal: readonly string[];
  /** The calls to open on the way. */
  open: readonly string[];
};

export const revealRequestKey: InjectionKey<Readonly<Ref<RevealRequest | null>>> = Symbol("tarn.transcript-reveal");

/** What is open in a run, kept while the folds around it close. */
type RunFolds = { open: Set<string>; closed: Set<string> };
const runFoldsKey: InjectionKey<RunFolds> = Symbol("tarn.run-folds");

/** Keeps what the person opens and closes within a run, and opens what find asks for. */
export function provideRunFolds(runId: () => string): void {
  const folds = { open: shallowReactive(new Set<string>()), closed: shallowReactive(new Set<string>()) };
  provide(runFoldsKey, folds);
  const request = inject(revealRequestKey, null);
  if (!request) return;
  watch(
    request,
    (wanted) => {
      if (wanted?.runId !== runId()) return;
      for (const id of [...wanted.reveal, ...wanted.open]) {
        folds.open.add(id);
        folds.closed.delete(id);
      }
    },
    { immediate: true },
  );
}

/** Whether a part of the run is open: as the person left it, else as `isOpenItself` says. */
export function useFold(id: () => string, isOpenItself: () => boolean = () => false): WritableComputedRef<boolean> {
  const folds = inject(runFoldsKey, null) ?? { open: shallowReactive(new Set()), closed: shallowReactive(new Set()) };
  return computed({
    get: () => folds.open.has(id()) || (isOpenItself() && !folds.closed.has(id())),
    set(isOpen) {
      folds[isOpen ? "open" : "closed"].add(id());
      folds[isOpen ? "closed" : "open"].delete(id());
    },
  });
}

/** Whether any of these parts was asked for. */
export function useRevealed(ids: () => readonly string[]): Readonly<Ref<boolean>> {
  const request = inject(revealRequestKey, null);
  return computed(() => Boolean(request?.value?.reveal.some((id) => ids().includes(id))));
}
