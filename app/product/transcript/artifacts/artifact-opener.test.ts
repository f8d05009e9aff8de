/*
 * Checks the artifact opener against a real router with in-memory history and a service whose
 * replies are settled by hand. This puts the order of replies, a refusal and the end of the scope
 * under the test's control.
 */
import { expect, test, vi } from "vitest";
import { createApp, effectScope } from "vue";
import { createMemoryHistory, createRouter } from "vue-router";
import { toast } from "#kit/toast.ts";
import { useArtifactOpener } from "./artifact-opener.ts";

vi.mock("#kit/toast.ts", () => ({ toast: { error: vi.fn() } }));

type Reply = { filePath: string; url: string };

/**
 * The address is pushed before the opener is made, because the opener's watcher reads the query at
 * once. An artifact named there has already been requested when this returns.
 */
async function open(address: string) {
  const router = createRouter({ history: createMemoryHistory(), routes: [{ path: "/:page(.*)", component: {} }] });
  await router.push(address);
  const replies: PromiseWithResolvers<Reply>[] = [];
  const openArtifact = vi.fn((_request: object) => {
    replies.push(Promise.withResolvers<Reply>());
    return replies.at(-1)!.promise;
  });
  const openPreview = vi.fn(async () => {});
  // The router is injected from the app, and the scope owns the watcher and the dispose hook, so
  // that stopping it acts as leaving the thread.
  const app = createApp({});
  app.use(router);
  const scope = effectScope();
  const opener = app.runWithContext(() =>
    scope.run(() =>
      useArtifactOpener({ threadId: "t", service: { openArtifact: openArtifact as never }, openPreview }),
    ),
  )!;
  const answer = (number: number, name: string) =>
    replies[number]!.resolve({ filePath: `.artifacts/${name}`, url: `/api/workspace/artifacts/${name}` });
  const shown = () => opener.previewArtifact.value?.filePath;
  return { router, replies, openArtifact, openPreview, opener, answer, shown, scope };
}

test("of two that are opened the later one is shown, whatever comes first", async () => {
  const { opener, answer, shown, openPreview } = await open("/thread/t");
  const opened = [opener.open(".artifacts/one"), opener.open(".artifacts/two")];
  // The second request is answered first and shown. The first no longer has the newest number, so
  // its reply is dropped without opening the preview.
  answer(1, "two");
  answer(0, "one");
  await Promise.all(opened);
  expect(shown()).toBe(".artifacts/two");
  expect(openPreview).toHaveBeenCalledTimes(1);
});

test("the artifact of an address is opened once, and the rest of the address stays", async () => {
  const { router, openArtifact, answer, shown } = await open("/thread/t?artifact=a&btw=b#prompt-c");
  expect(openArtifact).toHaveBeenCalledWith({ threadId: "t", slug: "a" }, expect.anything());
  answer(0, "page");
  await expect.poll(() => router.currentRoute.value.fullPath).toBe("/thread/t?btw=b#prompt-c");
  expect(shown()).toBe(".artifacts/page");
  // Removing the artifact from the query runs the watcher again, but without a slug it requests
  // nothing.
  expect(openArtifact).toHaveBeenCalledTimes(1);
});

test("one that is refused can be tried again, until the thread is left", async () => {
  const { router, replies, openArtifact, shown, scope } = await open("/thread/t?artifact=a");
  replies[0]!.reject(new Error("Artifact is no longer available."));
  await expect.poll(() => vi.mocked(toast.error).mock.calls.length).toBe(1);
  const [message, options] = vi.mocked(toast.error).mock.calls[0]!;
  expect(message).toBe("Artifact is no longer available.");
  expect(router.currentRoute.value.fullPath).toContain("artifact=a");
  options!.action!.onClick({} as MouseEvent);
  expect(openArtifact).toHaveBeenCalledTimes(2);
  // Stopping the scope aborts the link's signal and outdates the pending request, so the late
  // reply is not shown and the toast's button does nothing.
  scope.stop();
  replies[1]!.resolve({ filePath: "late", url: "late" });
  await Promise.resolve();
  options!.action!.onClick({} as MouseEvent);
  expect(openArtifact).toHaveBeenCalledTimes(2);
  expect(shown()).toBeUndefined();
});
