import type { Page } from "playwright-core";
import type { OperationName } from "#ipc/operations.ts";
import type { StreamSpec } from "#ipc/streams.ts";
import type { ScriptedBridge } from "./scripted-bridge.ts";

type Handler = "onItem" | "onEnd" | "onError";

/** Gives a page the scripted bridge in place of its own, streams included. Call it before the page's scripts run. */
export async function bridgePage(page: Page, bridge: ScriptedBridge): Promise<void> {
  const readers = new Map<number, { close(): void }>();
  const tell = (stream: number, handler: Handler) => (payload?: unknown) =>
    // The page may be gone.
    void page
      .evaluate(([id, name, value]) => window["tell" as never]?.(id, name, value), [stream, handler, payload] as never)
      .catch(() => {});

  await page.exposeFunction("invoke", (operation: OperationName, request: never) => bridge.invoke(operation, request));
  await page.exposeFunction("openStream", async (stream: number, spec: StreamSpec) => {
    const [onItem, onEnd, onError] = [tell(stream, "onItem"), tell(stream, "onEnd"), tell(stream, "onError")];
    readers.set(stream, await bridge.openStream(spec, { onItem, onEnd, onError }));
  });
  await page.exposeFunction("closeStream", (stream: number) => readers.get(stream)?.close());
  await page.addInitScript(() => {
    const { invoke, openStream, closeStream } = window as unknown as Record<string, (...args: unknown[]) => unknown>;
    const streams = new Map<number, Record<string, (payload: unknown) => void>>();
    Object.assign(window, {
      tell: (stream: number, handler: string, payload: unknown) => streams.get(stream)?.[handler]?.(payload),
      tarnLocal: {
        invoke,
        async openStream(spec: unknown, handlers: Record<string, () => void>) {
          const stream = streams.size + 1;
          streams.set(stream, handlers);
          await openStream!(stream, spec);
          return { close: () => void closeStream!(stream) };
        },
      },
    });
  });
}
