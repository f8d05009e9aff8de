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
  /** The call that has the text. */
  callId?: string | undefined;
};

export const revealRequestKey: InjectionKey<Readonly<Ref<RevealRequest | null>>> = Symbol("tarn.transcript-reveal");

/** What is open in a run, kept while the folds around it close. */
type RunFolds = {
  open: Set<string>;
  closed: Set<string>;
  /** What find asked for last, until the person closes the fold around it. */
  wanted: Set<string>;
};
const runFoldsKey: InjectionKey<RunFolds> = Symbol("tarn.run-folds");

const noParts = () => shallowReactive(new Set<string>());
const newFolds = (): RunFolds => ({ open: noParts(), closed: noParts(), wanted: noParts() });

/** Keeps what the person opens and closes within a run, and opens what find asks for. */
export function provideRunFolds(runId: () => string): void {
  const folds = newFolds();
  provide(runFoldsKey, folds);
  const request = inject(revealRequestKey, null);
  if (!request) return;
  watch(
    request,
    (asked) => {
      folds.wanted.clear();
      if (asked?.runId !== runId()) return;
      for (const id of [...asked.reveal, ...asked.open]) {
        folds.open.add(id);
        folds.closed.delete(id);
        folds.wanted.add(id);
      }
      if (asked.callId) folds.wanted.add(asked.callId);
    },
    { immediate: true },
  );
}

/** Whether a part of the run is open: as the person left it, else as `isOpenItself` says. */
export function useFold(id: () => string, isOpenItself: () => boolean = () => false): WritableComputedRef<boolean> {
  const folds = inject(runFoldsKey, null) ?? newFolds();
  return computed({
    get: () => folds.open.has(id()) || (isOpenItself() && !folds.closed.has(id())),
    set(isOpen) {
      folds[isOpen ? "open" : "closed"].add(id());
      folds[isOpen ? "closed" : "open"].delete(id());
    },
  });
}

/** Whether a fold around parts of the run is open: when the person opened it, or find asks for one of the parts. */
export function useFoldAround(id: () => string, parts: () => readonly string[]): WritableComputedRef<boolean> {
  const folds = inject(runFoldsKey, null) ?? newFolds();
  return computed({
    get: () => folds.open.has(id()) || parts().some((part) => folds.wanted.has(part)),
    set(isOpen) {
      if (isOpen) return void folds.open.add(id());
      folds.open.delete(id());
      for (const part of parts()) folds.wanted.delete(part);
    },
  });
}
