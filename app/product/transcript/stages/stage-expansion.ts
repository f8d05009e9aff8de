import { type InjectionKey, type Ref, shallowReactive } from "vue";

export type StageExpansion = ReturnType<typeof createStageExpansion>;

/** Which stages are open. One that the person opened or closed stays as they left it. */
export function createStageExpansion() {
  const expanded = shallowReactive(new Set<string>());
  const touched = new Set<string>();
  return {
    isExpanded: (id: string): boolean => expanded.has(id),
    toggle(id: string): void {
      touched.add(id);
      if (!expanded.delete(id)) expanded.add(id);
    },
    autoExpand(id: string): void {
      if (!touched.has(id)) expanded.add(id);
    },
    expandedCount: (): number => expanded.size,
  };
}

export const stageExpansionKey: InjectionKey<StageExpansion> = Symbol("tarn.stage-expansion");
/** The stage that the map, find or a link wants to be seen. */
export const stageRevealKey: InjectionKey<Readonly<Ref<{ id: string } | null>>> = Symbol("tarn.stage-reveal");
