/*
 * Gives the wiki's screens one object through which they reach the router and the bridge, so that
 * they need to know neither. It is provided under `wikiHostKey` and fetched with `useWikiHost`.
 * Wiki operations go through `call`, which ties each request to the type of its operation. Screens
 * load through `asyncData`, which keeps data, status and error in step when loads overtake each
 * other. A screen asks the person through `confirm`, and whoever draws `question` settles the
 * promise by calling its `answer`.
 */
import {
  computed,
  type InjectionKey,
  inject,
  onScopeDispose,
  ref,
  type ShallowRef,
  shallowRef,
  type WatchSource,
  watch,
} from "vue";
import type { LocationQuery, LocationQueryRaw, Router } from "vue-router";
import type { OperationName, OperationRequest } from "#ipc/operations.ts";
import type { WikiRead } from "#ipc/wiki.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import type { WikiScope } from "#shared/wiki/inputs.ts";
import { callOperation } from "../../base/call-operation.ts";

export type WikiQuestion = { title: string; text: string; confirm: string; danger?: boolean };

export type WikiHost = ReturnType<typeof createWikiHost>;
export const wikiHostKey: InjectionKey<WikiHost> = Symbol("tarn.wiki-host");
/**
 * Works only below a component that has provided the host; the `!` merely tells the type checker
 * so.
 */
export const useWikiHost = (): WikiHost => inject(wikiHostKey)!;

type AsyncDataOptions<Data> = {
  /** What there is before the first load, and after one that failed. */
  default: () => Data;
  /**
   * Each change of this source starts another load. Without it, data is loaded once and then only
   * through `refresh`.
   */
  watch?: WatchSource;
};

/** All that the wiki's screens have to do with the rest of the window. */
export function createWikiHost({ bridge, router }: { bridge: Pick<WindowBridge, "invoke">; router: Router }) {
  const call = <Name extends OperationName>(name: Name, request?: OperationRequest<Name>) =>
    callOperation(bridge, name, request);
  const question = shallowRef<(WikiQuestion & { answer(yes: boolean): void }) | null>(null);

  return {
    contextKey: "device",
    // One person owns the device.
    canEdit: true,
    canManage: true,
    orgSpaceLabel: "Shared",
    query: computed((): LocationQuery => router.currentRoute.value.query),
    async navigate(query: LocationQueryRaw, { replace = false } = {}): Promise<void> {
      // The query is replaced as a whole: from `?path=a&scope=org`, a call with only `path: "b"`
      // leads to `/wiki?path=b`. Callers pass along what is to stay.
      await router[replace ? "replace" : "push"]({ path: "/wiki", query });
    },
    /** The key of the space on screen. */
    activeSpace: ref<string | null>(null),
    /** Grows with each change that this window makes to the wiki. */
    mutationNonce: ref(0),
    asyncData,

    async projects() {
      const projects = await call("projects.list");
      return projects.map(({ id, name, slug, isDefault }) => ({ id, name, slug, isDefault }));
    },
    /** What a bot keeps for itself. */
    agentHome: (slug: string): string => `agents/${slug}`,
    open: (scope: WikiScope) => call("wiki.open", { scope }),
    read: (scope: WikiScope, path: string) => call("wiki.read", { scope, path }),
    save: (request: OperationRequest<"wiki.save">) => call("wiki.save", request),
    history: (scope: WikiScope, path: string) => call("wiki.history", { scope, path }),
    restore: (request: OperationRequest<"wiki.restore">) => call("wiki.restore", request),
    rename: (request: OperationRequest<"wiki.rename">) => call("wiki.rename", request),
    remove: (request: OperationRequest<"wiki.remove">) => call("wiki.remove", request),
    uploadAsset: (request: OperationRequest<"wiki.uploadAsset">) => call("wiki.uploadAsset", request),
    assetUrl: ({ url }: Partial<WikiRead["assets"][number]>): string => url ?? "#",

    /** What `confirm` asks, for who draws it. */
    question,
    confirm: (asked: WikiQuestion): Promise<boolean> =>
      new Promise((resolve) => {
        // A question still open is answered with no, or its promise would never settle. This has
        // to come before the new one is set, because answering sets `question` to null.
        question.value?.answer(false);
        // A new object, so that the one the caller passed in stays as it was.
        question.value = Object.assign({}, asked, {
          answer(yes: boolean) {
            question.value = null;
            resolve(yes);
          },
        });
      }),
  };
}

/** Loads something now and again. Only the load that began last counts. */
function asyncData<Data>(_key: string, loader: () => Promise<Data>, options: AsyncDataOptions<Data>) {
  const data = shallowRef(options.default()) as ShallowRef<Data>;
  const status = ref<"idle" | "pending" | "success" | "error">("idle");
  const error = shallowRef<Error | null>(null);
  // The number of the load that began last. If load 1 answers after load 2 has begun, 1 is not 2
  // and its result is dropped.
  let latest = 0;

  async function refresh(): Promise<void> {
    const load = ++latest;
    // The data of the load before stays in view while this one is under way.
    status.value = "pending";
    try {
      const loaded = await loader();
      if (load !== latest) return;
      data.value = loaded;
      error.value = null;
      status.value = "success";
    } catch (thrown) {
      // A failure that was overtaken is dropped as well, or it would wipe out what the newer load
      // brought.
      if (load !== latest) return;
      data.value = options.default();
      error.value = thrown instanceof Error ? thrown : new Error("The wiki could not be loaded.");
      status.value = "error";
    }
  }

  // The watcher ends with the scope that asked for the data. `true` keeps Vue from warning where
  // there is no such scope.
  if (options.watch) onScopeDispose(watch(options.watch, refresh), true);
  // Runs up to its first wait at once, so the caller already finds the status "pending".
  void refresh();
  return { data, status, error, refresh };
}
