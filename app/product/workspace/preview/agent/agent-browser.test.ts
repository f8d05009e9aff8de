import { expect, onTestFinished, test, vi } from "vitest";
import type { PreviewBrowserClientResult } from "#shared/preview-browser.ts";
import { ThreadPreview } from "../host/thread-preview.ts";
import { AgentBrowser } from "./agent-browser.ts";

const [clientId, runId, threadId] = [crypto.randomUUID(), crypto.randomUUID(), crypto.randomUUID()];

function browser() {
  const preview = new ThreadPreview(threadId);
  const invoke = vi.fn(async (_operation: string, _request: unknown): Promise<object> => ({ ok: true, value: null }));
  const page = new EventTarget();
  const agents = new AgentBrowser({ invoke } as never, { clientId, of: () => preview }, page);
  const showPreview = vi.fn();
  const command = { token: crypto.randomUUID(), clientId, requireOpen: true, steps: [] };
  const take = (data: object = {}) =>
    agents.take({ threadId, runId, showPreview }, { kind: "browser.command", data: { ...command, ...data } });
  const calls = (operation: string) => invoke.mock.calls.filter(([name]) => name === operation);
  return { preview, invoke, take, calls, showPreview, page };
}

test("a command that comes again runs once, and one cannot reopen what the person closed", async () => {
  const { take, calls, showPreview } = browser();
  take();
  take();
  await vi.waitFor(() => expect(calls("runs.previewBrowserResult")).toHaveLength(1));
  take();
  expect(calls("runs.previewBrowserAck")).toHaveLength(3);
  expect(calls("runs.previewBrowserResult")).toMatchObject([
    [
      "runs.previewBrowserResult",
      { queryId: runId, result: { ok: false, note: expect.stringContaining("closed the Live Preview") } },
    ],
  ]);
  expect(showPreview).not.toHaveBeenCalled();
});

test("a command is done once, also when all that the window says of it is lost at first", async () => {
  vi.stubGlobal("sessionStorage", { getItem: () => null, setItem: () => {} });
  const { preview, invoke, take, calls } = browser();
  const [shop, lost] = ["https://shop.localhost", { ok: false, error: { code: "failed", message: "Lost" } }];
  preview.open({ envId: "shop", envBaseUrl: shop, allowedOrigins: [shop] });
  invoke.mockResolvedValueOnce(lost).mockResolvedValueOnce(lost);
  const create = { tabAction: "create", metadataOnly: true };
  take(create);
  await vi.waitFor(() => expect(calls("runs.previewBrowserResult")).toHaveLength(1));
  take(create);
  await expect.poll(() => calls("runs.previewBrowserResult")).toHaveLength(2);
  const [first, again] = calls("runs.previewBrowserResult");
  expect(again).toEqual(first);
  expect(again).toMatchObject([expect.anything(), { result: { ok: true, tabId: preview.tabs[1]!.id } }]);
  expect(preview.tabs).toHaveLength(2);
});

test("an agent hears at once that the window went in the middle of its steps", async () => {
  const { preview, take, calls, page } = browser();
  const shop = "https://shop.localhost";
  preview.open({ envId: "shop", envBaseUrl: shop, allowedOrigins: [shop] });
  take({ steps: [{ kind: "click", selector: "text=Buy" }] });
  page.dispatchEvent(new Event("pagehide"));
  // Nothing but what is due already runs in a window that goes.
  await new Promise(setImmediate);
  expect(calls("runs.previewBrowserResult")).toMatchObject([
    [
      expect.anything(),
      { result: { steps: [{ ok: false, error: expect.stringContaining("closed or loaded anew") }] } },
    ],
  ]);
});

test("an agent hears of it when the page answers in place of the preview's script", async () => {
  vi.stubGlobal("window", new EventTarget());
  const { preview, take, calls } = browser();
  const origin = "https://shop.localhost";
  preview.open({ envId: "shop", envBaseUrl: origin, allowedOrigins: [origin] });
  const tell = (data: object) =>
    window.dispatchEvent(Object.assign(new Event("message"), { data, origin, source: contentWindow }));
  const answer = { url: "", title: "", aria: "", html: "", components: [], viewport: { width: "wide" } };
  const contentWindow = {
    postMessage: ({ commandId }: { commandId?: string }) =>
      commandId && tell({ type: "tarn:browser-result", commandId, success: true, data: answer }),
  };
  const leave = preview.main.attach(Object.assign(new EventTarget(), { contentWindow }) as never);
  tell({ type: "tarn:bridge-ready", version: 1 });
  take();
  await vi.waitFor(() => expect(calls("runs.previewBrowserResult")).toHaveLength(1));
  leave();
  const note = "The page itself gave an answer that the preview does not understand.";
  expect(calls("runs.previewBrowserResult")[0]![1]).toMatchObject({ result: { ok: false, note } });
});

test("an agent goes on in the page that a click leads to, however long its server takes", async () => {
  vi.stubGlobal("window", new EventTarget());
  const { preview, take, calls } = browser();
  const origin = "https://shop.localhost";
  preview.open({ envId: "shop", envBaseUrl: origin, allowedOrigins: [origin] });
  const tell = (data: object) =>
    window.dispatchEvent(Object.assign(new Event("message"), { data, origin, source: contentWindow }));
  const ready = { type: "tarn:bridge-ready", version: 1 };
  const heard: string[] = [];
  let page = "first";
  const log = (value: string, ts = Date.now()) =>
    tell({ type: "tarn:console", level: "log", args: [{ kind: "primitive", value }], ts });
  const follow = () => {
    tell({ type: "tarn:loading", loading: true });
    setTimeout(() => {
      page = "next";
      tell(ready);
      log("welcome");
    }, 50);
  };
  const contentWindow = {
    postMessage({ commandId, args }: { commandId?: string; args?: { step?: { kind: string } } }) {
      if (!commandId) return;
      const kind = args?.step?.kind;
      if (kind !== "wait") heard.push(`${kind} ${page}`);
      if (kind === "click") log("clicked");
      if (kind === "click") follow();
      tell({ type: "tarn:browser-result", commandId, success: true, data: {} });
    },
  };
  const leave = preview.main.attach(Object.assign(new EventTarget(), { contentWindow }) as never);
  tell(ready);
  log("long ago", 0);
  const steps = [
    { kind: "click", selector: "a" },
    { kind: "type", selector: "input", value: "58" },
  ];
  take({ steps, capture_outline: false });
  await vi.waitFor(() => expect(calls("runs.previewBrowserResult")).toHaveLength(1));
  leave();
  expect(heard).toEqual(["click first", "type next"]);
  expect(calls("runs.previewBrowserResult")[0]![1]).toMatchObject({
    result: { consoleLogs: ["log: clicked", "log: welcome"] },
  });
});

test.each([
  ["that its browser cannot show is not waited for", false, false],
  ["whose server takes its time is waited for, also when the one before has only just loaded", true, true],
])("after a click a page %s", async (_, answers, isReached) => {
  vi.stubGlobal("window", new EventTarget());
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { preview, take, calls } = browser();
  const origin = "https://shop.localhost";
  preview.open({ envId: "shop", envBaseUrl: origin, allowedOrigins: [origin] });
  const tell = (data: object) =>
    window.dispatchEvent(Object.assign(new Event("message"), { data, origin, source: contentWindow }));
  let isThere = true;
  const contentWindow = {
    postMessage({ commandId, args }: { commandId?: string; args?: { step?: { kind: string } } }) {
      if (!commandId || !isThere) return;
      tell({ type: "tarn:browser-result", commandId, success: true, data: {} });
      if (args?.step?.kind !== "click") return;
      tell({ type: "tarn:loading", loading: true });
      isThere = answers;
      frame.dispatchEvent(new Event("load"));
      if (answers) setTimeout(() => tell({ type: "tarn:bridge-ready", version: 1 }), 8_000);
    },
  };
  const frame = Object.assign(new EventTarget(), { contentWindow });
  const leave = preview.main.attach(frame as never);
  tell({ type: "tarn:bridge-ready", version: 1 });
  take({ steps: [{ kind: "click", selector: "a" }] });
  await vi.advanceTimersByTimeAsync(isReached ? 9_000 : 6_000);
  leave();
  const [step] = (calls("runs.previewBrowserResult")[0]![1] as { result: PreviewBrowserClientResult }).result.steps;
  expect(step).toMatchObject(
    isReached ? { ok: true } : { ok: false, error: expect.stringContaining("does not answer") },
  );
});

test("a window leaves alone what is meant for another one, or comes too late", () => {
  const { take, calls } = browser();
  take({ clientId: crypto.randomUUID() });
  take({ expiresAt: Date.now() - 1 });
  expect(calls("runs.previewBrowserAck")).toEqual([]);
});
