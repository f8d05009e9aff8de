import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { loadPart } from "./load-part.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("a part is asked for again until it comes, but not for ever", async () => {
  const lost = new TypeError("Failed to fetch dynamically imported module");
  const load = vi
    .fn(async () => "part")
    .mockRejectedValueOnce(lost)
    .mockRejectedValueOnce(lost);
  const loaded = loadPart(load);
  await vi.runAllTimersAsync();
  expect(await loaded).toBe("part");

  const outcome = expect(loadPart(() => Promise.reject(lost))).rejects.toBe(lost);
  await vi.runAllTimersAsync();
  await outcome;
});
