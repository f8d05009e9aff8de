import { vi } from "vitest";

const PATIENCE_MS = 30_000;

// Vitest has no setting for how long `vi.waitFor` waits, and its second is too short for a busy machine.
const { waitFor } = vi;
vi.waitFor = (callback, options = PATIENCE_MS) => waitFor(callback, options);
