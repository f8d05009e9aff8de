/*
 * Checks that a desktop bridge which never answers makes the capture reject after its time limit,
 * and that the frame's marker is removed afterwards.
 */
import { expect, test, vi } from "vitest";
import { createFrameCapture } from "./page-picture.ts";

test("a picture that the system never takes is given up, so that the page can draw itself", async () => {
  vi.stubGlobal("window", {});
  const frame = { dataset: {} } as HTMLIFrameElement;
  const capture = createFrameCapture({ invoke: () => new Promise(() => {}) });
  await expect(capture(frame, { format: "png" })).rejects.toThrow("took too long");
  expect(frame.dataset).toEqual({});
});
