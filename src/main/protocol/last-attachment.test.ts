/*
 * Checks, with a mocked reader, when the keeper reads again and when it shares a read.
 */
import { expect, test, vi } from "vitest";
import { keepingLast } from "./last-attachment.ts";

test("a film is read once while the person jumps about in it", async () => {
  const file = { filename: "a.mp4", mediaType: "video/mp4", bytes: new Uint8Array(1) };
  const read = vi.fn(async (_id: string): Promise<typeof file | null> => file);
  read.mockResolvedValueOnce(null);
  const last = keepingLast();
  expect(await last("a", read)).toBeNull();
  expect(await Promise.all([last("a", read), last("a", read)])).toEqual([file, file]);
  await last("b", read);
  // The null was not kept, so "a" is read again, once for both simultaneous calls.
  expect(read.mock.calls).toEqual([["a"], ["a"], ["b"]]);
});
