/*
 * Checks the router with links given before and after `start()`, the search through launch
 * arguments, and a link scheme that cannot be registered.
 */
import { expect, test, vi } from "vitest";
import { createThreadLinkRouter, registerThreadLinkScheme, threadLinkInArgv } from "./thread-link-router.ts";

const thread = (digit: number) => `9b2f6a10-0000-4000-8000-00000000000${digit}`;
const link = (digit: number) => `tarn-local://thread/${thread(digit)}`;

test("links wait for the first window, which opens the newest; later ones open at once", () => {
  const openWindow = vi.fn();
  const log = vi.fn();
  const links = createThreadLinkRouter({ openWindow, log });
  expect([links.open(link(1)), links.open(link(2)), links.open("https://example.com")]).toEqual([true, true, false]);
  expect(openWindow).not.toHaveBeenCalled();
  expect(log).toHaveBeenCalledExactlyOnceWith("Ignored a link that is not a Tarnwick thread link.");
  // Link 2 took the place of link 1 while both waited, so one route is left for the first window.
  expect(links.start()).toBe(`/thread/${thread(2)}`);
  links.open(link(3));
  expect(openWindow).toHaveBeenCalledExactlyOnceWith(`/thread/${thread(3)}`);
});

test("the first thread link among launch arguments counts", () => {
  // The second argument has the right scheme but is no thread link, so it is passed over.
  expect(threadLinkInArgv(["--flag", "tarn-local://app/x", link(1), link(2)])).toBe(link(1));
  expect(threadLinkInArgv(["--flag"])).toBeNull();
});

test("start-up goes on without the link scheme", () => {
  const log = vi.fn();
  const error = new Error("no such desktop");
  // The error has to end in the log; if it came through, the call below would fail the test.
  const registerLinkScheme = vi.fn(() => {
    throw error;
  });
  registerThreadLinkScheme({ registerLinkScheme }, log);
  expect(registerLinkScheme).toHaveBeenCalledWith("tarn-local");
  expect(log).toHaveBeenCalledWith("Could not register Tarnwick as the handler for thread links.", error);
});
