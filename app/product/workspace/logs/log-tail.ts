import { computed, ref, shallowRef, watch } from "vue";
import { sleep } from "#shared/waiting.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { LogTarget } from "../../shell/services/environment/logs-view.ts";

/** An app has two logs: what it writes, and what its setup wrote. */
export type LogKind = "output" | "setup";

export type LogHost = {
  tail(target: LogTarget, view: LogKind, options: { signal: AbortSignal }): Promise<string>;
  control?: ((target: LogTarget, action: LogTarget["actions"][number]) => Promise<void>) | undefined;
};

type LogTailOptions = {
  /** Whose logs they are. */
  identity: () => string;
  target: () => LogTarget;
  view: () => LogKind;
  active: () => boolean;
  /** Something may write it now. */
  growing: () => boolean;
  /** Another value has the log read again. */
  version: () => unknown;
  host: Pick<LogHost, "tail">;
};

const READ_AGAIN_MS = 1_500;

/** Follows the end of one log. Until it is there, what came with the log's status stands in for it. */
export function useLogTail({ identity, target, view, active, growing, version, host }: LogTailOptions) {
  const last = shallowRef<{ key: string; content: string } | null>(null);
  const loading = ref(false);
  const error = ref("");
  const key = computed(() => `${identity()}:${target().key}:${view()}`);

  watch(
    [key, active, growing, version],
    async ([readKey, isActive], _before, onCleanup) => {
      const reading = new AbortController();
      const { signal } = reading;
      onCleanup(() => reading.abort());
      loading.value = isActive;
      if (!isActive) return;
      error.value = "";
      do {
        try {
          const content = await host.tail(target(), view(), { signal });
          if (!signal.aborted) last.value = { key: readKey, content };
        } catch (reason) {
          if (!signal.aborted) error.value = failureMessage(reason, "Could not read this log.");
        }
        if (signal.aborted) return;
        loading.value = false;
        // The status is read more seldom, and a line should be there when the person looks for it.
        if (growing() && !error.value) await sleep(READ_AGAIN_MS, signal);
      } while (growing() && !error.value && !signal.aborted);
    },
    { immediate: true },
  );

  return {
    content: computed(() => {
      if (last.value?.key === key.value) return last.value.content;
      const { kind, content, setup } = target();
      return kind === "app" && view() === "setup" ? (setup?.content ?? "") : content;
    }),
    loading,
    error,
  };
}
