/*
 * Turns the reply to a read into what the viewer shows, by putting the path next to it. Text and
 * binary replies carry their fields over whole, the others only what the viewer needs.
 */
import type { WorkspaceReadReply } from "#ipc/workspace.ts";

/** What the viewer shows for a path. */
export type FileState =
  | { kind: "idle" }
  | { kind: "loading" | "not-found" | "reviving"; path: string }
  | { kind: "text"; path: string; content: string; size: number; ext: string; version: string }
  | { kind: "binary"; path: string; size: number; ext: string; version: string }
  | { kind: "too-large"; path: string; size: number; limit: number }
  | { kind: "error"; path: string; message: string };

/** Hosts whose workspaces sleep also answer that one is waking. */
export type FileReadReply = WorkspaceReadReply | { kind: "reviving" };

export function fileStateOf(path: string, reply: FileReadReply): FileState {
  switch (reply.kind) {
    case "text":
    case "binary":
      return { path, ...reply };
    case "too-large":
      return { kind: "too-large", path, size: reply.size, limit: reply.limit };
    case "reviving":
      return { kind: "reviving", path };
    // Takes every kind not named above, so one that is added to the replies later ends here
    // without a type error.
    default:
      return { kind: "not-found", path };
  }
}
