import { randomUUID } from "node:crypto";
import { fileURLToPath } from "node:url";
import { rolldown } from "rolldown";
import { beforeAll, expect, expectTypeOf, test, vi } from "vitest";
import { STREAM_PORT_CHANNEL } from "#ipc/envelope.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { answerWith } from "./answers.ts";
import type { PageMessagePort, PageShell } from "./page.ts";

type PortListener = Parameters<PageShell["ipcRenderer"]["on"]>[1];

const root = fileURLToPath(new URL("../../..", import.meta.url));
let script = "";

beforeAll(async () => {
  const bundler = await rolldown({
    cwd: root,
    input: "src/window-bridge/electron.ts",
    platform: "browser",
    external: ["electron"],
    tsconfig: false,
  });
  const { output } = await bundler.generate({ format: "cjs" });
  await bundler.close();
  expect(output).toHaveLength(1);
  expect(output[0].imports).toEqual(["electron"]);
  script = output[0].code;
});

/** What the shell makes of a value between the bridge script and the page: a copy, with stand-ins for functions. */
function cross(value: unknown): unknown {
  if (typeof value === "function") return (...args: unknown[]) => cross(value(...args.map(cross)));
  if (value instanceof Promise) return value.then(cross, (error) => Promise.reject(cross(error)));
  if (value instanceof Error) return new Error(value.message);
  if (Array.isArray(value)) return value.map(cross);
  if (Object.prototype.toString.call(value) !== "[object Object]") return structuredClone(value);
  return Object.fromEntries(Object.entries(value as object).map(([name, member]) => [name, cross(member)]));
}

/** Runs the built script as the shell does in a sandboxed page, over a main process that answers what the test says. */
function openPage(handle: (channel: string, request: unknown, announce: PortListener) => Promise<unknown>) {
  const page: Record<string, unknown> = {};
  const listeners = new Map<string, PortListener>();
  const shell: PageShell = {
    contextBridge: {
      exposeInMainWorld(name, api) {
        page[name] = cross(api);
      },
    },
    ipcRenderer: {
      async invoke(channel, request) {
        const announce: PortListener = (event, data) => listeners.get(STREAM_PORT_CHANNEL)!(event, data);
        return structuredClone(await answerWith(() => handle(channel, structuredClone(request), announce)));
      },
      on: (channel, listener) => void listeners.set(channel, listener),
    },
  };
  const require = (name: string) => {
    if (name === "electron") return shell;
    throw new Error(`A sandboxed page cannot load ${name}.`);
  };
  new Function("require", "module", "exports", script)(require, { exports: {} }, {});
  return page as { tarnLocal: WindowBridge };
}

test("the shell has what the page's half asks of it", () => {
  expectTypeOf<typeof import("electron/renderer")>().toExtend<PageShell>();
});

test("the page gets the two calls of the bridge, and main's errors in their own words", async () => {
  const page = openPage(async (channel) => {
    if (channel === "tarn-local:app.window.close") return { ok: true, value: null };
    throw new Error("Untrusted desktop request.");
  });
  expect(Object.keys(page)).toEqual(["tarnLocal"]);
  expect(Object.keys(page.tarnLocal)).toEqual(["invoke", "openStream"]);
  expect(await page.tarnLocal.invoke("app.window.close")).toEqual({ ok: true, value: null });
  expect(await page.tarnLocal.invoke("app.window.describe")).toEqual({
    ok: false,
    error: { code: "failed", message: "Untrusted desktop request." },
  });
});

test("a stream reaches the page's handlers, and its lost port ends it", async () => {
  const { port1: controller, port2 } = new MessageChannel();
  const page = openPage(async (_channel, _request, announce) => {
    const streamId = randomUUID();
    announce({ ports: [port2 as unknown as PageMessagePort] }, { streamId });
    return { ok: true, value: { streamId } };
  });
  const handlers = { onItem: vi.fn(), onEnd: vi.fn(), onError: vi.fn() };
  await page.tarnLocal.openStream({ kind: "directory" }, handlers);
  controller.postMessage({ type: "item", payload: { kind: "change", at: 5 } });
  await vi.waitFor(() => expect(handlers.onItem).toHaveBeenCalledExactlyOnceWith({ kind: "change", at: 5 }));
  controller.close();
  await vi.waitFor(() => expect(handlers.onError).toHaveBeenCalledOnce());
  expect(handlers.onError).toHaveBeenCalledWith({ kind: "transient", message: "The live connection closed." });
});
