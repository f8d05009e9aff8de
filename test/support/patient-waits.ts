import { vi } from "vitest";
import { PATIENCE_MS } from "./patience.ts";

// Vitest has no setting for how long `vi.waitFor` waits, and its second is too short for a busy machine.
const { waitFor } = vi;
vi.waitFor = (callback, options) =>
  waitFor(callback, { timeout: PATIENCE_MS, ...(typeof options === "number" ? { timeout: options } : options) });
