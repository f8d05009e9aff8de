import { onScopeDispose, shallowReactive, watch } from "vue";
import type { ThreadPaneContext } from "../../base/pane-context.ts";

/** Tells whether anything on a pane's page holds what would be lost with the page. */
export function usePaneHold(tell: (holds: boolean) => void): ThreadPaneContext["keepWhile"] {
  const holders = shallowReactive(new Set<() => boolean>());
  watch(() => [...holders].some((holds) => holds()), tell);
  return (holds) => {
    holders.add(holds);
    onScopeDispose(() => holders.delete(holds));
  };
}
