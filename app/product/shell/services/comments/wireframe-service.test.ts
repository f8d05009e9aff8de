/*
 * Checks that the id returned for a shared wireframe source is the one sent when its annotations
 * are read, with a scripted bridge answering both calls.
 */
import { expect, test } from "vitest";
import { scriptedBridge } from "#test/scripted-bridge.ts";
import { createWireframeService } from "./wireframe-service.ts";

test("what is pinned to a wireframe is read under the id that its source has in the thread", async () => {
  const id = crypto.randomUUID();
  const bridge = scriptedBridge({
    "wireframes.share": () => ({ id, path: "" }),
    "wireframes.annotations": () => ({ annotations: [] }),
  });
  const wireframes = createWireframeService(bridge);
  const wireframeId = await wireframes.share({ threadId: crypto.randomUUID(), source: "<main></main>" });
  expect(await wireframes.annotations(wireframeId)).toEqual({ annotations: [] });
  // The id must arrive unchanged, under the key "id".
  expect(bridge.requests("wireframes.annotations")).toEqual([{ id }]);
});
