import { useEventListener, useIntervalFn } from "@vueuse/core";
import { type InjectionKey, readonly, ref, shallowRef } from "vue";
import type { OperationReply } from "#ipc/operations.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { callOperation } from "../../base/call-operation.ts";

export type UpdateService = {
  status(): Promise<OperationReply<"app.update.status">>;
  /** Whether the application restarts now. */
  restart(): Promise<boolean>;
};

export const updateServiceKey: InjectionKey<UpdateService> = Symbol("tarn-local.app-update");

const NO_UPDATE = { ready: false, version: null };

/** Asks main for an update that waits for a restart. Whatever fails, there is none. */
export function createUpdateService(bridge: Pick<WindowBridge, "invoke">): UpdateService {
  return {
    status: () => callOperation(bridge, "app.update.status").catch(() => NO_UPDATE),
    restart: () =>
      callOperation(bridge, "app.update.restart").then(
        ({ restarting }) => restarting,
        () => false,
      ),
  };
}

const POLL_MS = 60_000;

/** Follows whether an update is ready, until the calling scope ends. */
export function useUpdate(service: UpdateService) {
  const status = shallowRef<OperationReply<"app.update.status">>(NO_UPDATE);
  const restarting = ref(false);

  async function read(): Promise<void> {
    if (restarting.value) return;
    const answer = await service.status();
    // The button that was pressed meanwhile stays.
    if (!restarting.value) status.value = answer;
  }
  useIntervalFn(read, POLL_MS, { immediateCallback: true });
  useEventListener("focus", read);

  async function restart(): Promise<void> {
    restarting.value = true;
    if (await service.restart()) return;
    restarting.value = false;
    await read();
  }

  return { status, restarting: readonly(restarting), restart };
}
