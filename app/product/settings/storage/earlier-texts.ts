import type { EarlierData } from "#ipc/storage.ts";

/** What kind of earlier data there is, and what goes with it. */
export const EARLIER_TEXTS: Record<EarlierData["kind"], { name: string; loss: string }> = {
  update: {
    name: "Before updates",
    loss: "These are copies of the database from before updates of Tarnwick. Without them you cannot go back to an older version with what it knew.",
  },
  restore: {
    name: "Before a restore",
    loss: "This is all that Tarnwick had before you restored a backup: its threads, their copies of your projects, also with work that you never merged, and what their databases stored in Docker. Nothing brings it back.",
  },
};
