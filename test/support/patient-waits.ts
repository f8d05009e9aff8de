import { vi } from "vitest";
import { PATIENCE_MS } from "./patience.ts";

// Vitest has no setting for how long these wait, and their second is too short for a busy machine.
const { waitFor, waitUntil } = vi;
const patiently = (options?: number | { timeout?: number; interval?: number }) => ({
  timeout: PATIENCE_MS,
  ...(typeof options === "number" ? { timeout: options } : options),
});
vi.waitFor = (callback, options) => waitFor(callback, patiently(options));
vi.waitUntil = (callback, options) => waitUntil(callback, patiently(options));
