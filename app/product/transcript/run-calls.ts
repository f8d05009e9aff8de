/*
 * Groups the tool calls of a run by the call that started them and hands the result down the
 * component tree. A component above provides the map; a card beneath looks up its own call and
 * gets an empty list where nothing was provided.
 */
import { computed, type InjectionKey, inject, provide, type Ref } from "vue";
import type { ToolInvocation, TranscriptState } from "#shared/events/transcript-state.ts";
import { normalizeToolInvocation } from "./activity/tool-invocation.ts";

type RunCalls = Readonly<Ref<ReadonlyMap<string, readonly ToolInvocation[]>>>;
const runCallsKey: InjectionKey<RunCalls> = Symbol("tarn.run-calls");
const NONE: readonly ToolInvocation[] = [];

/** Gives the cards beneath the calls that sub-agents made, by the call that started them. */
export function provideRunCalls(state: Readonly<Ref<TranscriptState | undefined>>): void {
  // A computed of its own, so that a new state with the same tools does not group them again.
  const tools = computed(() => state.value?.tools);
  provide(
    runCallsKey,
    computed(() => {
      // Sorting comes before grouping, as groups keep the order in which their calls arrive.
      const made = [...(tools.value?.values() ?? [])].filter(({ call }) => call.parentCallId);
      const sorted = made.sort((one, other) => one.call.startedAt - other.call.startedAt);
      return Map.groupBy(sorted.map(normalizeToolInvocation), ({ call }) => call.parentCallId!);
    }),
  );
}

export function useCallsOf(callId: () => string): Readonly<Ref<readonly ToolInvocation[]>> {
  const calls = inject(runCallsKey, null);
  return computed(() => calls?.value.get(callId()) ?? NONE);
}
