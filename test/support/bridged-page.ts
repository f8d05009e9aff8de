import type { Page } from "playwright-core";
import type { OperationName } from "#ipc/operations.ts";
import type { StreamSpec } from "#ipc/streams.ts";
import type { ScriptedBridge } from "./scripted-bridge.ts";

type Handler = "onItem" | "onEnd" | "onError";
/** What the page and the test call of each other. */
type PageGlobals = Record<string, (...args: unknown[]) => unknown>;

type BridgeOptions = {
  /** Leads who has no project to the set-up, whenever it hears that there is none. */
  isFirstStart?: boolean;
};

/** Gives a page the scripted bridge in place of its own, streams included. Call it before the page's scripts run. */
export async function bridgePage(
  page: Page,
  bridge: ScriptedBridge,
  { isFirstStart = false }: BridgeOptions = {},
): Promise<void> {
  // Frames of foreign documents have no storage.
  if (!isFirstStart)
    await page.addInitScript(`if (origin !== "null") localStorage.setItem("tarn-local:setup-left", "true")`);
  const readers = new Map<number, { close(): void }>();
  const tell = (stream: number, handler: Handler) => (payload?: unknown) => {
    const told = page.evaluate((args) => (globalThis as unknown as PageGlobals)["tell"]?.(...args), [
      stream,
      handler,
      payload,
    ] as unknown[]);
    told.catch(() => {}); // The page may be gone.
  };

  await page.exposeFunction("invoke", (operation: OperationName, request: never) => bridge.invoke(operation, request));
  await page.exposeFunction("openStream", async (stream: number, spec: StreamSpec) => {
    const [onItem, onEnd, onError] = [tell(stream, "onItem"), tell(stream, "onEnd"), tell(stream, "onError")];
    readers.set(stream, await bridge.openStream(spec, { onItem, onEnd, onError }));
  });
  await page.exposeFunction("closeStream", (stream: number) => readers.get(stream)?.close());
  await page.addInitScript(() => {
    const { invoke, openStream, closeStream } = globalThis as unknown as PageGlobals;
    const streams = new Map<number, PageGlobals>();
    Object.assign(globalThis, {
      tell: (stream: number, handler: string, payload: unknown) => streams.get(stream)?.[handler]?.(payload),
      tarnLocal: {
        invoke,
        async openStream(spec: unknown, handlers: PageGlobals) {
          const stream = streams.size + 1;
          streams.set(stream, handlers);
          await openStream!(stream, spec);
          return { close: () => void closeStream!(stream) };
        },
      },
    });
  });
}
