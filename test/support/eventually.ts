import { expect } from "vitest";

/** Waits for what other processes bring about. A busy machine takes its time. */
export function eventually<Value>(read: () => Value) {
  return expect.poll(read);
}
