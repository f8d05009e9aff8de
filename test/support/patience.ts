/** How long a test waits for what must happen. It costs a test that passes nothing, and a busy machine needs it. */
export const PATIENCE_MS = 120_000;

/** The same for all that a test does, or that is made ready for it. */
export const TEST_MS = 300_000;

/** The same where images of containers or the whole window are built first. */
export const BUILD_MS = 600_000;
