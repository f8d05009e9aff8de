/*
 * Wraps the window's bridge into typed functions for the database operations, and bundles them
 * with the theme and the statement editor for injection into components. Each function sends its
 * request through `callOperation` under a fixed operation name. The plain service needs no more
 * than `invoke`, so it can be built without Vue's injection or the editor.
 */
import { type Component, defineAsyncComponent, type InjectionKey, inject, type Ref } from "vue";
import type { OperationName, OperationReply, OperationRequest } from "#ipc/operations.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { loadPart } from "#kit/load-part.ts";
import type { DbBrowserMethod } from "#shared/db-browser/contract.ts";
import { callOperation } from "../../../shell/base/call-operation.ts";
import { loadMonaco } from "../../files/editor/load-monaco.ts";

export type DatabaseOperations = {
  /**
   * Mapped over the contract, so a method added there makes the `dbBrowser` object below fail to
   * compile until it is listed too.
   */
  readonly [Method in DbBrowserMethod]: (
    request: OperationRequest<`dbBrowser.${Method}`>,
  ) => Promise<OperationReply<`dbBrowser.${Method}`>>;
};

export type DatabaseBrowserService = ReturnType<typeof createDatabaseBrowserService>;

/** The databases of threads, as the window reaches them. */
export function createDatabaseBrowserService(bridge: Pick<WindowBridge, "invoke">) {
  // Called in two steps so that the name fixes the types: the request and the reply of the
  // returned function both follow from `Name`.
  const ask =
    <Name extends OperationName>(name: Name) =>
    (request: OperationRequest<Name>) =>
      callOperation(bridge, name, request);
  const dbBrowser: DatabaseOperations = {
    connections: ask("dbBrowser.connections"),
    databases: ask("dbBrowser.databases"),
    catalog: ask("dbBrowser.catalog"),
    describe: ask("dbBrowser.describe"),
    rows: ask("dbBrowser.rows"),
    count: ask("dbBrowser.count"),
    query: ask("dbBrowser.query"),
    mutate: ask("dbBrowser.mutate"),
  };
  return {
    dbBrowser,
    /** Starts every service of the thread, however it ended. Apps that the person stopped stay so. */
    async startServices(threadId: string): Promise<{ status: "ready" | "unavailable" }> {
      const { state } = await callOperation(bridge, "environment.activate", { threadId, services: true });
      // `starting` counts as ready too. The answer says that a start is under way, not that a
      // database can be reached, so `useServiceStart` goes on to poll the connections.
      return { status: state === "none" ? "unavailable" : "ready" };
    },
    askUnavailable: "Ask the database is not available in Tarn Local yet. Browse data or run a query in Console.",
  };
}

export type WindowDatabaseBrowser = DatabaseBrowserService & {
  readonly theme: Readonly<Ref<"light" | "dark">>;
  /** The editor for statements. It is large, and loaded when it is first drawn. */
  readonly editor: Component;
};

export const databaseBrowserKey: InjectionKey<WindowDatabaseBrowser> = Symbol("tarn.database-browser");

/**
 * The component must sit below a provider of this key. The `!` only satisfies the types and checks
 * nothing at run time.
 */
export const useDatabaseBrowserService = (): WindowDatabaseBrowser => inject(databaseBrowserKey)!;

export const windowDatabaseBrowser = (
  bridge: Pick<WindowBridge, "invoke">,
  theme: WindowDatabaseBrowser["theme"],
): WindowDatabaseBrowser => ({
  ...createDatabaseBrowserService(bridge),
  theme,
  editor: defineAsyncComponent(async () => {
    // The import is passed as a function and starts only after this await, so Monaco is loaded
    // before the editor component's module runs.
    await loadMonaco();
    return loadPart(() => import("../../files/editor/local-code-editor.vue"));
  }),
});
