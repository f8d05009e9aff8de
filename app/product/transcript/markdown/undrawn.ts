import { type InjectionKey, inject, onScopeDispose, provide, shallowReactive, watch } from "vue";

/** What is not drawn yet and may still change its height, so that the text below would move. */
export type Undrawn = ReadonlySet<symbol>;
const undrawnKey: InjectionKey<Set<symbol>> = Symbol("tarn.undrawn");

/** Gathers what is not drawn yet of all that stands inside. */
export function provideUndrawn(): Undrawn {
  const undrawn = shallowReactive(new Set<symbol>());
  provide(undrawnKey, undrawn);
  return undrawn;
}

/** Says whether the calling component has the height that it will keep. */
export function useDrawn(isDrawn: () => boolean): void {
  const undrawn = inject(undrawnKey, null);
  if (!undrawn) return;
  const me = Symbol();
  watch(isDrawn, (drawn) => void (drawn ? undrawn.delete(me) : undrawn.add(me)), { immediate: true, flush: "sync" });
  onScopeDispose(() => undrawn.delete(me));
}
