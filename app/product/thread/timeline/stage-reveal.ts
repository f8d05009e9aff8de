import { provide, shallowRef } from "vue";
import { createStageExpansion, stageExpansionKey, stageRevealKey } from "../../transcript/stages/stage-expansion.ts";

export type StageReveal = ReturnType<typeof provideStageReveal>;

/** Keeps which stages of the thread are open, and opens the one that somebody looks for. */
export function provideStageReveal() {
  const expansion = createStageExpansion();
  const reveal = shallowRef<{ id: string } | null>(null);
  provide(stageExpansionKey, expansion);
  provide(stageRevealKey, reveal);
  return (id: string): void => {
    reveal.value = { id };
    if (!expansion.isExpanded(id)) expansion.toggle(id);
  };
}
