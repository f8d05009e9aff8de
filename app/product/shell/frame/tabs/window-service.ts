import type { InjectionKey } from "vue";
import type { AppWindowRole } from "#ipc/app.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";

export type WindowService = ReturnType<typeof createWindowService>;
export const windowServiceKey: InjectionKey<WindowService> = Symbol("tarn-local.window");

/** Asks main about this window, and tells it of tabs that are dragged out. Whatever fails, the window works on. */
export function createWindowService(bridge: Pick<WindowBridge, "invoke">) {
  let role: Promise<AppWindowRole> | undefined;

  return {
    role(): Promise<AppWindowRole> {
      role ??= callOperation(bridge, "app.window.describe").then(
        (window) => window.role,
        () => "main",
      );
      return role;
    },

    /** The pointer reached the tabs: main readies the window into which one would be torn off. */
    prepareTabDrag(): void {
      callOperation(bridge, "app.window.prepareTabDrag").catch(ignore);
    },

    tabDragStarted(threadId: string, detachable: boolean): void {
      callOperation(bridge, "app.window.tabDragStarted", { threadId, detachable }).catch(ignore);
    },

    /** Whether the dragged thread now has a window of its own. */
    async tabDragEnded(accepted: boolean): Promise<boolean> {
      try {
        return (await callOperation(bridge, "app.window.tabDragEnded", { accepted })).detached;
      } catch {
        return false;
      }
    },

    async close(): Promise<void> {
      await callOperation(bridge, "app.window.close").catch(ignore);
    },
  };
}

/** Tearing off is an extra: without main's help a tab still moves within and between windows. */
function ignore(): void {}

/** Where a window keeps its tabs: the main one across restarts, any other for its own life. */
export async function tabStorage(window: Pick<WindowService, "role"> | null): Promise<Storage | null> {
  const role = (await window?.role()) ?? "main";
  try {
    return role === "detached" ? sessionStorage : localStorage;
  } catch {
    return null;
  }
}
