/*
 * Checks that the artifact list still loads when the viewer can't be read, and that the viewer is
 * asked for again until an answer comes, which is then kept.
 */
import { expect, test } from "vitest";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { createArtifactsLibraryService } from "./artifacts-library.ts";

const id = "3f2504e0-4f89-41d3-9a0c-0305e82c3301";

test("artifacts carry their creator as soon as it is known, which is asked until then", async () => {
  const bridge = scriptedBridge({
    "app.bootstrap": () => fail("unavailable", "The controller restarts."),
    "artifacts.list": () => [
      {
        id,
        title: "Checkout flow",
        slug: id,
        visibility: "private",
        createdAt: "2026-01-01T00:00:00.000Z",
        revisedAt: null,
        fileCount: 1,
        thread: { id, title: null },
      },
    ],
  });
  // One service serves all three lists, since the answer is remembered inside it.
  const library = createArtifactsLibraryService(bridge);
  expect(await library.list("mine")).toMatchObject([{ title: "Checkout flow", creator: null }]);

  bridge.answers["app.bootstrap"] = () => ({
    installationId: id,
    viewerName: "Ada",
    platform: "darwin",
    appVersion: "1.0.0",
  });
  const creator = { id, name: "Ada", email: null, avatarUrl: null };
  expect(await library.list("mine")).toMatchObject([{ creator }]);
  expect(await library.list("mine")).toMatchObject([{ creator }]);
  // Two requests for three lists: the first failed, the second was answered, and the third list
  // reused that answer.
  expect(bridge.requests("app.bootstrap")).toHaveLength(2);
});
