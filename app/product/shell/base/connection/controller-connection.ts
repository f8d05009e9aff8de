import { type InjectionKey, inject, onScopeDispose, type Ref, ref } from "vue";
import type { ControllerStatus } from "#ipc/controller-status.ts";
import type { StreamHandlers } from "#ipc/stream-client.ts";
import type { StreamItem, StreamSpec } from "#ipc/streams.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { Emitter } from "#shared/emitter.ts";
import { callOperation } from "../call-operation.ts";
import { plainCopy } from "./plain-copy.ts";

export type ControllerConnection = {
  status: Ref<ControllerStatus>;
  /**
   * The bridge for every service of the window. It takes reactive objects too, and its live streams fail when the
   * controller restarts, so that their readers reconnect.
   */
  bridge: WindowBridge;
  /** Reads the status once; never fails. */
  refresh(): Promise<void>;
  retry(): Promise<void>;
  /** Calls the handler after each restart of the controller; returns its removal. */
  onRecovered(handler: () => void): () => void;
  start(): void;
  stop(): void;
};

export const controllerConnectionKey: InjectionKey<ControllerConnection> = Symbol("tarn-local.controller-connection");

/** Calls the handler after each restart of the controller, for as long as the calling scope lives. */
export function onControllerBack(handler: () => void): void {
  const connection = inject(controllerConnectionKey, null);
  if (connection) onScopeDispose(connection.onRecovered(handler));
}

/** Watches the controller through main, and notices when it came back after a restart. */
export function createControllerStatus(
  bridge: WindowBridge,
  { pollMs = 1_000 }: { pollMs?: number } = {},
): ControllerConnection {
  const status = ref<ControllerStatus>({ state: "starting", generation: 0, attempt: 0, canRetry: false });
  const recoveries = new Emitter<[]>();
  /** The streams that are open, or opening. */
  const openStreams = new Emitter<[]>();
  let lastConnected = 0;
  let restarted = false;
  let reading: Promise<void> | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let stopped = true;

  function apply(next: ControllerStatus): void {
    status.value = next;
    if (next.state !== "connected" || next.generation === lastConnected) return;
    const isRestart = lastConnected > 0 || next.generation > 1 || next.attempt > 0;
    lastConnected = next.generation;
    if (!isRestart) return;
    restarted = true;
    openStreams.tell();
    recoveries.tell();
  }

  function refresh(): Promise<void> {
    reading ??= callOperation(bridge, "app.controller.status")
      .then(apply)
      .catch(() => {
        status.value = { ...status.value, state: "disconnected", canRetry: false };
      })
      .finally(() => {
        reading = null;
      });
    return reading;
  }

  async function poll(): Promise<void> {
    await refresh();
    clearTimeout(timer);
    if (!stopped) timer = setTimeout(poll, pollMs);
  }

  async function openStream<Spec extends StreamSpec>(spec: Spec, handlers: StreamHandlers<Spec["kind"]>) {
    let live = true;
    let reader: { close(): void } | undefined;
    const close = () => {
      live = false;
      forget();
      reader?.close();
    };
    const ending = (tell: () => void) => {
      if (!live) return;
      close();
      tell();
    };
    // Nothing brings a shell back, while the readers of all other streams reconnect.
    const outcome = spec.kind === "terminal" ? ", which ended this shell." : ". Reconnecting…";
    const failOnRestart = () =>
      ending(() => handlers.onError({ kind: "transient", message: `The local controller restarted${outcome}` }));
    const forget = openStreams.on(failOnRestart);
    try {
      reader = await bridge.openStream(plainCopy(spec), {
        onItem: (item) => live && handlers.onItem(item),
        onEnd: () => ending(() => handlers.onEnd()),
        onError: (failure) => ending(() => handlers.onError(failure)),
      });
    } catch (error) {
      close();
      throw error;
    }
    if (!live) reader.close();
    else if (restarted && (spec.kind === "directory" || spec.kind === "threadActivity")) {
      // Changes missed while the controller was away: readers of activity refresh on a change.
      const tick = { kind: "change", at: Date.now(), ...("threadId" in spec ? { threadId: spec.threadId } : {}) };
      queueMicrotask(() => live && handlers.onItem(tick as StreamItem<Spec["kind"]>));
    }
    return { close };
  }

  return {
    status,
    bridge: { invoke: (operation, request) => bridge.invoke(operation, plainCopy(request)), openStream },
    refresh,
    retry: async () => apply(await callOperation(bridge, "app.controller.retry")),
    onRecovered: (handler) => recoveries.on(handler),
    start() {
      if (!stopped) return;
      stopped = false;
      void poll();
    },
    stop() {
      stopped = true;
      clearTimeout(timer);
    },
  };
}
