/*
 * Puts the state of an update check into words for the person, and into the reply that says
 * whether an update is ready.
 */
import type { OperationReply } from "#ipc/operations.ts";

/** How far the newest look for an update has come. */
export type UpdateStatus =
  | { kind: "checking" }
  | { kind: "available"; version?: string }
  | { kind: "downloading"; percent: number; version?: string }
  | { kind: "downloaded"; version?: string }
  | { kind: "up-to-date" }
  | { kind: "error"; message: string };

/** The line about it in menus and in the About panel. */
export function updateStatusLabel(status: UpdateStatus): string {
  // Carries its own leading space, so "Update v1.2.0 found" closes up to "Update found" without a
  // version.
  const version = "version" in status && status.version ? ` v${status.version}` : "";
  switch (status.kind) {
    case "checking":
      return "Checking…";
    case "available":
      return `Update${version} found — downloading…`;
    case "downloading":
      return `Downloading${version}… ${status.percent}%`;
    case "downloaded":
      return `${version.trim() || "v?"} downloaded — restart to install.`;
    case "up-to-date":
      return "Up to date.";
    case "error":
      // An empty message drops the colon as well.
      return `Update check failed${status.message && `: ${status.message}`}`;
  }
}

export function readyUpdate(status: UpdateStatus | null): OperationReply<"app.update.status"> {
  // Without any status yet, `ready` is false and the version null.
  const ready = status?.kind === "downloaded";
  return { ready, version: (ready && status.version) || null };
}
