import { computed, ref, shallowRef, watch } from "vue";
import { failureMessage } from "../../../shell/base/status/failure-message.ts";
import type { AppAction } from "../../../shell/services/environment/environment-client.ts";
import type { PreviewApp, PreviewService, PreviewState } from "../../../shell/services/environment/preview-service.ts";

const LOG_LINES = 60;

type PreviewAppsOptions = {
  threadId: string;
  service: PreviewService;
  /** The person has the preview in view, or an agent may look at it. */
  active: () => boolean;
};

/** An app that shows pages, also where it fails its own check. */
export const isShown = (app: PreviewApp | null): app is PreviewApp & { url: string } =>
  Boolean(app?.url) && (app!.status === "up" || app!.status === "unhealthy");

/** Follows a thread's apps for as long as somebody looks, and runs the one that they chose. */
export function usePreviewApps({ threadId, service, active }: PreviewAppsOptions) {
  const state = shallowRef<PreviewState | null>(null);
  const selected = ref<string | null>(null);
  const busy = ref<AppAction | null>(null);
  const error = ref("");
  const output = shallowRef<readonly string[] | null>(null);
  let reading: AbortController | undefined;

  const apps = computed(() => (state.value?.status === "ready" ? state.value.apps : []));
  const app = computed(
    () =>
      apps.value.find(({ name }) => name === selected.value) ??
      apps.value.find(({ primary }) => primary) ??
      apps.value[0] ??
      null,
  );

  watch(
    active,
    (isActive, _before, onCleanup) => {
      if (!isActive) return;
      onCleanup(
        service.subscribe(threadId, (next) => {
          state.value = next;
        }),
      );
    },
    { immediate: true },
  );

  async function readOutput(name: string): Promise<void> {
    reading?.abort();
    reading = new AbortController();
    const { signal } = reading;
    try {
      const lines = await service.logs(threadId, name, LOG_LINES, { signal });
      if (!signal.aborted) output.value = lines;
    } catch (reason) {
      if (!signal.aborted) error.value = failureMessage(reason, "Could not read the app’s output.");
    }
  }
  watch(
    app,
    (now, before) => {
      if (now?.name !== before?.name) error.value = "";
      if (now?.name !== before?.name || now?.status !== before?.status) {
        reading?.abort();
        output.value = null;
      }
      // Without a page its output says how far it is, or why it ended.
      if (now && active() && !isShown(now)) void readOutput(now.name);
    },
    { immediate: true },
  );

  return {
    state,
    apps,
    app,
    busy,
    error,
    output,
    select(name: string): void {
      selected.value = name;
      error.value = "";
    },
    refresh: () => service.refresh(threadId),
    /** Starts, restarts or stops the chosen app. */
    async act(action: AppAction): Promise<void> {
      if (busy.value !== null || !app.value) return;
      const { name } = app.value;
      busy.value = action;
      error.value = "";
      try {
        state.value = await service[action](threadId, name);
      } catch (reason) {
        error.value = failureMessage(reason, `Could not ${action} ${name}.`);
      } finally {
        busy.value = null;
      }
    },
  };
}

export type PreviewApps = ReturnType<typeof usePreviewApps>;
