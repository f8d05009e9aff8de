import { onScopeDispose, type Ref, shallowRef, watch } from "vue";

type SettledOptions<Value> = {
  /** How long a change waits before it is shown. */
  settleMs: number;
  /** How long what is shown stays at least. */
  holdMs: number;
  /** Values with the same key are one: the shown one follows at once. */
  key?: (value: Value) => unknown;
  /** Shown only when nothing better waits. */
  transient?: (value: Value) => boolean;
  /** Shown without a wait. */
  immediate?: (next: Value, shown: Value) => boolean;
};

/** Follows a value that changes faster than a person reads. */
export function useSettledValue<Value>(source: () => Value, options: SettledOptions<Value>): Readonly<Ref<Value>> {
  const { settleMs, holdMs, key = (value) => value, transient = () => false, immediate = () => false } = options;
  const shown = shallowRef(source());
  let shownAt = Date.now();
  let candidate: { value: Value } | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const isSame = (one: Value, other: Value) => Object.is(key(one), key(other));

  function show(value: Value): void {
    clearTimeout(timer);
    timer = undefined;
    candidate = null;
    if (!isSame(value, shown.value)) shownAt = Date.now();
    shown.value = value;
  }

  function wait(): void {
    timer ??= setTimeout(settle, Math.max(settleMs, holdMs - (Date.now() - shownAt)));
  }

  function settle(): void {
    const now = source();
    const waited = candidate && transient(now) && !isSame(candidate.value, shown.value) ? candidate.value : now;
    show(waited);
    if (!isSame(now, shown.value)) wait();
  }

  watch(source, (next) => {
    if (isSame(next, shown.value)) {
      shown.value = next;
    } else if (immediate(next, shown.value)) {
      show(next);
    } else {
      if (!transient(next)) candidate = { value: next };
      wait();
    }
  });
  onScopeDispose(() => clearTimeout(timer));
  return shown;
}
