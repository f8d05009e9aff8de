/*
 * Drives the window service through a fake bridge whose `invoke` answers by operation name, and
 * checks the role, the choice of tab storage and the fallbacks when operations fail. Plain strings
 * serve as the two storages, since only which one is returned matters.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { createWindowService, tabStorage } from "./window-service.ts";

afterEach(() => vi.unstubAllGlobals());

function open(replies: Record<string, unknown>) {
  // An operation without an entry in `replies` resolves to a failed result rather than rejecting.
  const invoke = vi.fn(async (operation: string) =>
    operation in replies
      ? { ok: true, value: replies[operation] }
      : { ok: false, error: { code: "failed", message: "Main is gone." } },
  );
  return { invoke, service: createWindowService({ invoke } as unknown as WindowBridge) };
}

test("asks for the window's role once, and keeps its tabs by it", async () => {
  vi.stubGlobal("sessionStorage", "for this window");
  vi.stubGlobal("localStorage", "for the application");
  const { service, invoke } = open({ "app.window.describe": { role: "detached" } });
  expect(await tabStorage(service)).toBe("for this window");
  expect(await service.role()).toBe("detached");
  expect(invoke).toHaveBeenCalledOnce();
  // A failed description and a missing service both lead to the application's storage.
  expect(await tabStorage(open({}).service)).toBe("for the application");
  expect(await tabStorage(null)).toBe("for the application");
});

test("works on when main does not answer", async () => {
  const { service } = open({});
  service.prepareTabDrag();
  service.tabDragStarted("a", true);
  expect([await service.role(), await service.tabDragEnded(false), await service.close()]).toEqual([
    "main",
    false,
    undefined,
  ]);
  // With an answer from main, the reply's `detached` decides the result.
  expect(await open({ "app.window.tabDragEnded": { detached: true } }).service.tabDragEnded(true)).toBe(true);
});
