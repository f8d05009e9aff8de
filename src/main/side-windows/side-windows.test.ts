/*
 * Checks which links a window with foreign content may follow and where the others end up, for
 * attachments and for artifacts. Each test builds a fresh desk, opens a window through it and then
 * acts as the page, with navigate for a link followed in place and openWindow for one that asks
 * for a new window. The desk's spies tell apart what went to the outside, to the application or to
 * another side window. Nothing is drawn: a test emits "painted" itself.
 */
import { describe, expect, test, vi } from "vitest";
import type { WindowOptions } from "#platform/types.ts";
import { FakeWindow } from "#test/fake-window.ts";
import { openArtifactWindow } from "./artifact-window.ts";
import { openForumAttachmentWindow } from "./attachment-window.ts";

const ID = "9b2f6a10-0000-4000-8000-00000000000a";
const ARTIFACT = `tarn-local://app/a/${ID}`;
/**
 * The comment's id is in capitals, and the route is expected to reach openApp with them unchanged.
 */
const COMMENT = `/thread/${ID}#comment-${ID.toUpperCase()}`;

function desk({ hidden = false } = {}) {
  const windows: FakeWindow[] = [];
  // Windows are kept in the order of their creation, so index 0 is the one a test opened and index
  // 1 one that came of it.
  const create = vi.fn((_options: WindowOptions) => {
    const window = new FakeWindow();
    windows.push(window);
    return window;
  });
  return { windows, create, openExternal: vi.fn(), openApp: vi.fn(), hidden };
}

test("an attachment's window shows it once it is drawn, and has no bridge", () => {
  const deps = desk();
  // The id goes in with capitals, while the address loaded below has it in lower case.
  openForumAttachmentWindow(ID.toUpperCase(), deps);
  const [window] = deps.windows;
  expect(deps.create).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ bridge: false }));
  expect(window).toMatchObject({ loaded: [`tarn-local://app/api/forum/attachments/${ID}`], visible: false });
  window!.emit("painted");
  expect(window!.visible).toBe(true);
  // Something that is no id gives null before a window is made, so the count stays at one.
  expect(openForumAttachmentWindow("../secret", deps)).toBeNull();
  expect(deps.windows).toHaveLength(1);
});

// Only the exact address of the attachment may load in place; a query after it is already enough
// to stop it.
test.each([
  [`tarn-local://app/api/forum/attachments/${ID}`, true, false],
  [`tarn-local://app/api/forum/attachments/${ID}?download=1`, false, false],
  ["tarn-local://app/index.html", false, false],
  ["https://example.com/", false, true],
  ["mailto:someone@example.com", false, true],
  ["file:///etc/passwd", false, false],
])("in an attachment's window, a link to %s: proceeds %s, opens outside %s", (url, proceeds, outside) => {
  const deps = desk();
  openForumAttachmentWindow(ID, deps);
  const [window] = deps.windows;
  expect(window!.navigate(url)).toBe(proceeds);
  window!.openWindow(url);
  // The link was tried in both ways, so one that belongs outside is expected there twice.
  expect(deps.openExternal.mock.calls).toEqual(outside ? [[url], [url]] : []);
  expect(deps.windows).toHaveLength(1);
});

describe("in an artifact's window", () => {
  // After the link come the routes expected in openApp, then the addresses expected in
  // openExternal.
  test.each([
    [`tarn-local://app/index.html#${COMMENT}`, [COMMENT], []],
    [`tarn-local://app/index.html#/thread/${ID}`, [`/thread/${ID}`], []],
    ["tarn-local://app/index.html#/app/settings", [], []],
    [`tarn-local://app/index.htm#/thread/${ID}`, [], []],
    ["https://example.com/", [], ["https://example.com/"]],
    [`tarn-local://thread/${ID}`, [], []],
    ["javascript:alert(1)", [], []],
  ])("a link to %s leaves it where it is", (url, routes, outside) => {
    const deps = desk();
    openArtifactWindow(ARTIFACT, deps);
    expect(deps.windows[0]!.navigate(url)).toBe(false);
    // Read before openWindow runs, so these are the calls of navigate alone.
    expect(deps.openApp.mock.calls).toEqual(routes.map((route) => [route]));
    expect(deps.openExternal.mock.calls).toEqual(outside.map((link) => [link]));
    deps.windows[0]!.openWindow(url);
    expect(deps.windows).toHaveLength(1);
  });

  test("another artifact takes its place, or opens in a window of the same kind", () => {
    const deps = desk();
    openArtifactWindow(ARTIFACT, deps);
    // Only the first four digits change, which leaves an id of the same form.
    const other = ARTIFACT.replace("9b2f", "0000");
    expect(deps.windows[0]!.navigate(other)).toBe(true);
    deps.windows[0]!.openWindow(other);
    expect(deps.windows[1]!.loaded).toEqual([other]);
    expect(deps.windows[1]!.navigate("https://example.com/")).toBe(false);
  });

  test("nothing opens for another address, and nothing shows in hidden mode", () => {
    const deps = desk({ hidden: true });
    expect(openArtifactWindow("tarn-local://app/index.html", deps)).toBeNull();
    openArtifactWindow(ARTIFACT, deps);
    deps.windows[0]!.emit("painted");
    // One entry shows that the refused address made no window, and false that being painted did
    // not show the other.
    expect(deps.windows.map((window) => window.visible)).toEqual([false]);
  });
});
