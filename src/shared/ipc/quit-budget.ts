// Milliseconds. Each outer limit is the sum of the inner ones and a margin, so that no layer gives up on one that still works.

/** How long cancelled agent runs may take to end before what is left of them is killed. */
export const QUIT_ENGINE_DRAIN_MS = 3_000;
/** The wait after those kills, before interrupted runs are recorded. */
export const QUIT_KILL_SETTLE_MS = 750;
/** The wait after interrupted runs are recorded. */
export const QUIT_RECORD_SETTLE_MS = 250;
/** The close of the image tiers and the stop of the sandbox containers. */
export const QUIT_SUBSYSTEMS_MS = 3_000;
/** How long Docker commands may finish before they are signalled. */
export const QUIT_DOCKER_SETTLE_MS = 750;
/** The grace after the terminate signal, and again after the kill signal. */
export const QUIT_DOCKER_KILL_GRACE_MS = 250;
export const QUIT_DOCKER_DRAIN_MS = QUIT_DOCKER_SETTLE_MS + 2 * QUIT_DOCKER_KILL_GRACE_MS;
export const CONTROLLER_QUIT_MS =
  QUIT_ENGINE_DRAIN_MS + QUIT_KILL_SETTLE_MS + QUIT_RECORD_SETTLE_MS + QUIT_SUBSYSTEMS_MS + QUIT_DOCKER_DRAIN_MS;
/** The limit of each closer in the controller's close. */
export const CONTROLLER_CLOSE_MS = CONTROLLER_QUIT_MS + 1_000;
/** How long main waits for the controller's close before it ends the process. */
export const MAIN_QUIT_MS = CONTROLLER_CLOSE_MS + 2_000;
