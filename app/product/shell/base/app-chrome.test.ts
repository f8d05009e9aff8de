/*
 * Checks the place where pages announce what the window's frame draws: commands, claims on the top
 * bar, thread activity and the sidebar's refresh. Most tests make their own chrome and look at
 * what is left after something was removed or replaced. The last one goes through the installed
 * layout, where a Vue scope owns the commands.
 */
import { expect, test, vi } from "vitest";
import { createApp, effectScope, ref } from "vue";
import { createAppChrome, type PaletteCommand } from "./app-chrome.ts";
import { installShellLayout, usePalette, useShellLayout } from "./shell-layout.ts";

const command = (id: string): PaletteCommand => ({ id, label: id, icon: "i-ph-link", run: () => {} });
const ids = (chrome: ReturnType<typeof createAppChrome>) => chrome.paletteCommands.value.map(({ id }) => id);

test("commands keep the place of their key, and only their own owner removes them", () => {
  const chrome = createAppChrome();
  const removeOld = chrome.registerPaletteCommands("pane:a", () => [command("old")]);
  chrome.registerPaletteCommands("pane:b", () => [command("b")]);
  // The same key a second time puts "new" in the place of "old", ahead of "b". `removeOld` then
  // finds a provider that is not its own and leaves it alone.
  const removeNew = chrome.registerPaletteCommands("pane:a", () => [command("new")]);
  expect(ids(chrome)).toEqual(["new", "b"]);
  removeOld();
  expect(ids(chrome)).toEqual(["new", "b"]);
  removeNew();
  expect(ids(chrome)).toEqual(["b"]);
});

test("a pane that is no longer active has no commands", () => {
  const chrome = createAppChrome();
  const active = ref(true);
  chrome.registerPaletteCommands("pane:a", () => (active.value ? [command("a")] : []));
  expect(ids(chrome)).toEqual(["a"]);
  // Nothing is registered anew: the provider reads the ref, so the list is worked out again when
  // it changes.
  active.value = false;
  expect(ids(chrome)).toEqual([]);
});

test("a claim on the mobile top bar is released once", () => {
  const chrome = createAppChrome();
  const release = chrome.claimMobileTopBar();
  chrome.claimMobileTopBar();
  release();
  // Two claims less one release leave 1. If the second call counted too, it would take away the
  // claim of the other page.
  release();
  expect(chrome.mobileTopBarClaimants.value).toBe(1);
});

test("a listener that leaves while it is told disturbs no other", () => {
  const chrome = createAppChrome();
  const second = vi.fn();
  // The first listener removes itself while the change is being told. The second must still get
  // this change and the next.
  const removeFirst = chrome.onThreadActivity(() => removeFirst());
  chrome.onThreadActivity(second);
  const change = { kind: "change", at: 1 } as const;
  chrome.shell.emitThreadActivity(change);
  chrome.shell.emitThreadActivity(change);
  expect(second.mock.calls).toEqual([[change], [change]]);
});

test("the sidebar refreshes its threads while there is one", async () => {
  const chrome = createAppChrome();
  // Before a sidebar has set its refresh, and after it has taken it back, the call ends without
  // doing anything. That leaves one call out of three.
  await chrome.refreshSidebarThreads();
  const refresh = vi.fn(async () => {});
  chrome.shell.setSidebarRefresh(refresh);
  await chrome.refreshSidebarThreads();
  chrome.shell.setSidebarRefresh(null);
  await chrome.refreshSidebarThreads();
  expect(refresh).toHaveBeenCalledTimes(1);
});

test("commands go with the scope that registered them", () => {
  const app = createApp({});
  const chrome = installShellLayout(app);
  const scope = effectScope();
  // The commands are registered inside a scope, and stopping it takes them away without any call
  // to a removal.
  app.runWithContext(() => scope.run(() => usePalette().registerCommands("thread", () => [command("a")])));
  expect(ids(chrome)).toEqual(["a"]);
  scope.stop();
  expect(ids(chrome)).toEqual([]);
  expect(() => createApp({}).runWithContext(useShellLayout)).toThrow(
    "The shell layout is not installed: the host must call installShellLayout() at app setup.",
  );
});
