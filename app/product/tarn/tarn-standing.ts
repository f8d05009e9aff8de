import { useDocumentVisibility, useIntervalFn } from "@vueuse/core";
import { computed, onScopeDispose, readonly, ref, shallowRef, watch } from "vue";
import type { TarnContext, TarnScope } from "#ipc/tarn.ts";
import type { TarnAutonomyView } from "#ipc/tarn-autonomy.ts";
import { useAgeClock } from "../shell/base/age-clock.ts";
import { joinRefreshes } from "../shell/base/joined-refresh.ts";
import { onThreadActivity } from "../shell/base/shell-layout.ts";
import type { TarnService } from "../shell/services/tarn/tarn-service.ts";
import { type StagedWorker, staged } from "./workers/worker-stages.ts";

/** A turn that ends without a post is announced nowhere, so that the page looks this often while Tarn works. */
const LOOK_MS = 3_000;

/** How Tarn stands in a scope, for as long as the calling page shows it. */
export function useTarnStanding(service: TarnService, scope: TarnScope) {
  const context = shallowRef<TarnContext | null>(null);
  const view = shallowRef<TarnAutonomyView | null>(null);
  const workers = shallowRef<readonly StagedWorker[]>([]);
  const failure = shallowRef<unknown>(null);
  const isLoading = ref(false);
  let latest = 0;
  onScopeDispose(() => latest++);

  async function load(): Promise<void> {
    const request = ++latest;
    isLoading.value = true;
    try {
      const [nowContext, nowView, team, overview] = await Promise.all([
        service.context(scope),
        service.autonomy.get(scope),
        service.team(scope),
        // A project's threads may be commissioned from the device's conversation, which belongs to no project.
        service.overview({}),
      ]);
      if (request !== latest) return;
      const works = new Map(overview.topics.flatMap(({ work }) => work.workstreams.map((one) => [one.threadId, one])));
      context.value = nowContext;
      view.value = nowView;
      workers.value = team.workers.map((worker) => staged(worker, works.get(worker.id) ?? null));
      failure.value = null;
    } catch (error) {
      // What is shown stays: the next look may succeed.
      if (request === latest && !context.value) failure.value = error;
    } finally {
      if (request === latest) isLoading.value = false;
    }
  }
  const refresh = joinRefreshes(load);
  void refresh();

  onThreadActivity(({ kind }) => {
    if (kind === "change") void refresh();
  });
  const visibility = useDocumentVisibility();
  watch([useAgeClock(), visibility], () => visibility.value === "visible" && refresh());
  const isAwaited = computed(() => visibility.value === "visible" && Boolean(context.value?.working));
  const looking = useIntervalFn(refresh, LOOK_MS, { immediate: false });
  watch(isAwaited, (awaited) => (awaited ? looking.resume() : looking.pause()));

  return {
    context,
    view,
    workers,
    failure: readonly(failure),
    isLoading: readonly(isLoading),
    refresh,
    /** Shows what a change has answered. A look that began before it knows less. */
    take(answer: TarnAutonomyView): void {
      latest++;
      view.value = answer;
      void refresh();
    },
  };
}
