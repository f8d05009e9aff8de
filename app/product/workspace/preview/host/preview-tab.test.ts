import { beforeEach, expect, test, vi } from "vitest";
import type { PreviewMessage, PreviewOrder } from "#shared/preview-messages.ts";
import { addressOn } from "./page-address.ts";
import { withConsoleCall, withRequest } from "./page-log.ts";
import type { PreviewTab } from "./preview-tab.ts";
import { ThreadPreview } from "./thread-preview.ts";

const SHOP = "https://shop.localhost:8443";
const ADMIN = "https://admin.localhost:8443";
const TARGET = { envId: "local:t:shop", envBaseUrl: `${SHOP}/`, allowedOrigins: [SHOP, ADMIN] };

// The storage is new for each test but shared by the previews within one, which is how a second
// ThreadPreview can find the page of the first.
beforeEach(() => {
  vi.stubGlobal("window", new EventTarget());
  const stored = new Map<string, string>();
  vi.stubGlobal("sessionStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
});

/** Puts a page into the tab: what it is told, and a way to tell the window something. */
function load(tab: PreviewTab) {
  const orders: PreviewOrder[] = [];
  const addressees: string[] = [];
  const page = {
    postMessage(order: PreviewOrder, origin: string) {
      orders.push(order);
      addressees.push(origin);
    },
  };
  // The tab compares a message's source with contentWindow by identity, so page has to be the same
  // object in both places. The frame has no src until the tab assigns one, and the test of retries
  // relies on that.
  const frame = Object.assign(new EventTarget(), { contentWindow: page });
  tab.attach(frame as unknown as HTMLIFrameElement);
  const tell = (data: PreviewMessage | object | null, { origin = SHOP, source = page as object } = {}) =>
    window.dispatchEvent(Object.assign(new Event("message"), { data, origin, source }));
  // The address and the sender's origin are built from the same value, because the tab ignores a
  // navigation whose address lies at another origin than its sender.
  const go = (path: string, navigationType: "load" | "push" | "replace" | "traverse", origin = SHOP) =>
    tell({ type: "tarn:navigation", url: origin + path, title: path, navigationType }, { origin });
  return { frame, orders, addressees, tell, go };
}

function openShop() {
  const preview = new ThreadPreview("t");
  preview.open(TARGET);
  return { preview, tab: preview.main, ...load(preview.main) };
}

test("only the page in the frame is heard, and only as long as it belongs to the thread's apps", () => {
  const { tab, tell, go } = openShop();
  const ready = { type: "tarn:bridge-ready", version: 1 };
  tell(ready, { origin: "https://evil.example" });
  tell(ready, { source: {} });
  for (const junk of [null, {}, { type: "tarn:navigation", url: 5 }]) tell(junk);
  // It may speak for itself alone.
  tell({ type: "tarn:navigation", url: `${ADMIN}/`, title: "", navigationType: "push" });
  // Neither of the two ready messages counted: one came from an origin that is not allowed, the
  // other from a source that is not the frame's page.
  expect(tab.state.bridgeReady).toBe(false);
  expect(tab.url).toBe(`${SHOP}/`);
  tell(ready);
  go("/users", "load", ADMIN);
  expect(tab.state.bridgeReady).toBe(true);
  expect(tab.url).toBe(`${ADMIN}/users`);
});

test("the history follows the page", () => {
  const { tab, go } = openShop();
  const at = () => [tab.state.history.map((url) => url.slice(SHOP.length)).join(" "), tab.state.historyIndex];
  // This is the address already shown, so the history stays as it is. The message only uses up the
  // mark that the next load is the window's own.
  go("/", "load");
  go("/a", "push");
  go("/b", "push");
  expect(at()).toEqual(["/ /a /b", 2]);
  go("/a", "traverse");
  expect(at()).toEqual(["/ /a /b", 1]);
  go("/c", "replace");
  expect(at()).toEqual(["/ /c /b", 1]);
  // A push from index 1 cuts off what lies ahead: "/ /c /b" keeps its first two entries and gets
  // /d as the third.
  go("/d", "push");
  expect(at()).toEqual(["/ /c /d", 2]);
  tab.goBack();
  expect([tab.source, tab.canGoForward]).toEqual([`${SHOP}/c`, true]);
});

// The first load after the window asked for an address replaces the current entry, while a later
// load that the page starts itself is added. So "/" becomes /login in place, and /cart then makes
// a fourth entry.
test("an address that redirects leaves one step in the history", () => {
  const { tab, go } = openShop();
  go("/login", "load");
  tab.navigate("/a");
  go("/a", "load");
  tab.navigate("/");
  go("/login", "load");
  go("/cart", "load");
  expect(tab.state.history.map((url) => url.slice(SHOP.length))).toEqual(["/login", "/a", "/login", "/cart"]);
  tab.goBack();
  go("/login", "load");
  tab.goBack();
  expect(tab.source).toBe(`${SHOP}/a`);
});

test("a page may lead to another of the thread's apps, which is greeted and followed there", () => {
  // The fake clock has to be in place before openShop, since attaching the frame starts the
  // greeting interval. The finally block keeps it from reaching later tests when a check fails.
  vi.useFakeTimers();
  try {
    const { tab, addressees, tell, go } = openShop();
    tell({ type: "tarn:bridge-ready", version: 1 });
    tell({ type: "tarn:loading", loading: true });
    // Greetings go out every 100 ms and take turns among the origins, so 200 ms are just enough
    // for one to each of the two apps.
    vi.advanceTimersByTime(200);
    expect(new Set(addressees)).toEqual(new Set([SHOP, ADMIN]));
    tell({ type: "tarn:bridge-ready", version: 1 }, { origin: ADMIN });
    go("/users", "load", ADMIN);
    tab.post({ type: "tarn:background", background: true });
    expect([tab.url, addressees.at(-1)]).toEqual([`${ADMIN}/users`, ADMIN]);
  } finally {
    vi.useRealTimers();
  }
});

test("a page that is shown is not loaded again, and a reloaded window comes back to it", () => {
  const { preview, tab } = openShop();
  tab.navigate("/hats");
  const { generation } = tab.state;
  preview.open(TARGET);
  // The generation rises whenever a page is left, so an equal number shows that the second open
  // did not load anything.
  expect(tab.state.generation).toBe(generation);
  const reloaded = new ThreadPreview("t");
  reloaded.open(TARGET);
  expect(reloaded.main.source).toBe(`${SHOP}/hats`);
  // The app came back at another port.
  const envBaseUrl = "https://shop.localhost:9443/";
  // The old origin is no longer among the allowed ones, so only the path /hats is carried over and
  // resolved against the new base address.
  reloaded.open({ ...TARGET, envBaseUrl, allowedOrigins: [] });
  expect(reloaded.main.source).toBe(`${envBaseUrl}hats`);
});

test("only a page that never came is tried again, not one that moves on while it loads, or leads to a file", () => {
  vi.useFakeTimers();
  try {
    const { frame, tell, orders } = openShop();
    // Ten seconds outlast both the first retry delay of 1 s and the 5 s that a loaded page gets to
    // say something.
    const isTriedAgain = () => {
      frame.dispatchEvent(new Event("load"));
      vi.advanceTimersByTime(10_000);
      return "src" in frame;
    };
    tell({ type: "tarn:bridge-ready", version: 1 });
    tell({ type: "tarn:loading", loading: true });
    tell({ type: "tarn:loading", loading: false });
    expect(isTriedAgain()).toBe(false);
    // Loading had already ended when the load event came, so nothing was awaited: no greeting and
    // no question went to the page.
    expect(orders).toEqual([]);
    tell({ type: "tarn:loading", loading: true });
    expect(isTriedAgain()).toBe(false);
    const next = openShop();
    next.frame.dispatchEvent(new Event("load"));
    vi.advanceTimersByTime(10_000);
    expect(next.frame).toHaveProperty("src", `${SHOP}/`);
  } finally {
    vi.useRealTimers();
  }
});

test("what a page told of itself goes with it, and names whole addresses", () => {
  const { tab, tell, go } = openShop();
  const ready = () => tell({ type: "tarn:bridge-ready", version: 1 });
  const request = { type: "tarn:network", phase: "start", method: "GET", requestHeaders: {}, requestBody: null, ts: 1 };
  ready();
  go("/hats/top", "load");
  tell({ type: "tarn:error", message: "No key", source: "", path: "/" });
  // The relative address is resolved against the page at /hats/top, so its last segment gives way:
  // /hats/stock, not /hats/top/stock.
  tell({ ...request, id: "r1", url: "stock?size=9" });
  expect(tab.state).toMatchObject({
    pageErrors: [{ message: "No key" }],
    networkEntries: [{ url: `${SHOP}/hats/stock?size=9` }],
  });
  ready();
  expect(tab.state).toMatchObject({ pageErrors: [], networkEntries: [] });
});

test("a page that moves on without end fills neither the history nor what the window stores", () => {
  const { tab, go } = openShop();
  for (let count = 0; count < 60; count++) go(`/${count}`, "push");
  // With the opening page there were 61 addresses. The last 50 remain, /10 to /59, and the index
  // moves down with them to 49.
  expect([tab.state.history.length, tab.state.historyIndex, tab.state.history[49]]).toEqual([50, 49, `${SHOP}/59`]);
  go(`/${"x".repeat(1_000_000)}`, "push");
  expect(sessionStorage.getItem("tarn-local:preview:t")!.length).toBeLessThan(1_000);
});

test("only the page in which the person was to point at something can tell what they picked", () => {
  const { tab, tell } = openShop();
  const rect = { x: 0, y: 0, w: 9, h: 9 };
  const names = { uid: "1", tag: "p", id: "", text: "", readableText: "", selector: "p" };
  const element = { ...names, classList: [], attributes: {}, rect, ancestors: [] };
  const pick = () => tell({ type: "tarn:element-picked", element, ts: 0 });
  const ready = () => tell({ type: "tarn:bridge-ready", version: 1 });
  // The permission to pick is set before setPicker first waits, so begin may follow directly. The
  // command itself gets no answer here and is rejected when the page is left, hence the empty
  // catch.
  const ask = () => void tab.setPicker(true).catch(() => {});
  const begin = () => tell({ type: "tarn:picker-state", active: true });
  ready();
  pick();
  begin();
  expect(tab.state.pickerActive).toBe(false);
  ask();
  begin();
  expect(tab.state.pickerActive).toBe(true);
  ready();
  pick();
  expect([tab.state.pickedSelection, tab.state.pickerActive]).toEqual([null, false]);
  ask();
  // A refresh withdraws the permission at once, before any new document reports that it is ready.
  tab.refresh();
  pick();
  expect(tab.state.pickedSelection).toBeNull();
  ready();
  ask();
  pick();
  expect(tab.state.pickedSelection).toMatchObject({ element });
});

test("a page opens tabs only when somebody uses it, and eight at most", () => {
  const { preview, tab, frame, tell } = openShop();
  const composer = {};
  const document = { activeElement: composer as object };
  vi.stubGlobal("document", document);
  // User activation stays on throughout, so what decides is whether the frame has the focus or,
  // further down, whether an agent step is under way.
  vi.stubGlobal("navigator", { userActivation: { isActive: true } });
  const open = () => tell({ type: "tarn:open-tab", url: `${SHOP}/hats`, background: true });
  open();
  expect(preview.tabs).toHaveLength(1);
  document.activeElement = frame;
  open();
  document.activeElement = composer;
  tab.state.agentStep = { text: "clicks" };
  open();
  expect(preview.tabs).toHaveLength(3);
  for (let count = 0; count < 20; count++) open();
  expect(preview.tabs).toHaveLength(8);
  expect(preview.active).toBe(preview.main);
});

// A leading double slash names another host, and URL parsing reads a backslash as a slash, so both
// forms leave the allowed origins. Text without a leading slash, question mark, hash or http
// scheme gets a slash in front, which turns even "javascript:" into a mere path.
test.each([
  ["/hats?size=9#top", `${SHOP}/hats?size=9#top`],
  [" hats ", `${SHOP}/hats`],
  ["?size=9", `${SHOP}/a/b?size=9`],
  [`${ADMIN}/users`, `${ADMIN}/users`],
  ["//evil.example/x", undefined],
  ["/\\evil.example/x", undefined],
  ["https://evil.example", undefined],
  ["javascript:alert(1)", `${SHOP}/javascript:alert(1)`],
])("the address %s leads to %s", (address, expected) => {
  expect(addressOn(address, `${SHOP}/a/b`, [SHOP, ADMIN])?.href).toBe(expected);
});

test("a command ends once: with its answer, with its time, or when nobody wants it any more", async () => {
  vi.useFakeTimers();
  try {
    const { tab, orders, tell } = openShop();
    const sent = () => orders.flatMap((order) => ("commandId" in order ? [[order.type, order.commandId]] : []));
    const answer = (index: number, success: boolean, data: unknown) =>
      tell({ type: "tarn:browser-result", commandId: sent()[index]![1], success, data });
    const answered = [tab.executeCommand("one"), tab.executeCommand("two")];
    // The second command is answered first, which shows that answers are matched by command id and
    // not by order.
    answer(1, false, "No such element");
    answer(0, true, 7);
    expect(await Promise.allSettled(answered)).toMatchObject([
      { value: 7 },
      { reason: { message: "No such element" } },
    ]);

    // The expectation is attached before the clock moves, so the rejection already has a handler
    // when it comes.
    const late = expect(tab.executeCommand("late", {}, 100)).rejects.toThrow('command "late" timed out after 100ms');
    vi.advanceTimersByTime(100);
    await late;
    answer(2, true, "too late");
    const life = new AbortController();
    const dropped = tab.executeCommand("dropped", {}, 100, life.signal);
    life.abort(new Error("Not wanted"));
    await expect(dropped).rejects.toThrow("Not wanted");
    await expect(tab.executeCommand("never", {}, 100, life.signal)).rejects.toThrow("Not wanted");
    const [, , [, lateId], , [, droppedId]] = sent() as [unknown, unknown, string[], unknown, string[]];
    // Timing out and aborting each send a cancel order with the command's own id. "never" is
    // missing from the list because its signal had been aborted before the call, so no order went
    // out.
    expect(sent().slice(2)).toEqual([
      ["tarn:browser-command", lateId],
      ["tarn:browser-cancel", lateId],
      ["tarn:browser-command", droppedId],
      ["tarn:browser-cancel", droppedId],
    ]);
  } finally {
    vi.useRealTimers();
  }
});

test("the logs hold the latest, and a request whose begin is not known", () => {
  const end = { type: "tarn:network", phase: "end", status: 204, ok: true, durationMs: 5, ts: 9 } as const;
  let requests = withRequest([], { ...end, id: "old" }, SHOP);
  // Without a known start, the time of the end serves as the start as well.
  expect(requests).toMatchObject([{ id: "old", status: 204, startedAt: 9, endedAt: 9 }]);
  for (let count = 0; count < 200; count++) requests = withRequest(requests, { ...end, id: `${count}` }, SHOP);
  expect([requests.length, requests[0]!.id]).toEqual([200, "0"]);
  let calls = withConsoleCall([], { type: "tarn:console", level: "log", args: [], ts: 0 });
  for (let ts = 1; ts <= 500; ts++)
    calls = withConsoleCall(calls, { type: "tarn:console", level: "log", args: [], ts });
  expect([calls.length, calls[0]!.ts]).toEqual([500, 1]);
  // However much a page writes into each.
  const long = { kind: "primitive" as const, value: "x".repeat(6_000_000) };
  for (let ts = 501; ts <= 510; ts++)
    calls = withConsoleCall(calls, { type: "tarn:console", level: "log", args: [long], ts });
  // Each entry is a little over 6 million characters. Three stay below the limit of 20 million for
  // one log, and a fourth would pass it.
  expect(calls.map(({ ts }) => ts)).toEqual([508, 509, 510]);
  calls = withConsoleCall(calls, { type: "tarn:console", level: "log", args: [long, long, long, long], ts: 511 });
  // This entry alone is over 24 million characters. It pushes out all the others, yet stays,
  // because the last entry is kept whatever its size.
  expect(calls.map(({ ts }) => ts)).toEqual([511]);
});
