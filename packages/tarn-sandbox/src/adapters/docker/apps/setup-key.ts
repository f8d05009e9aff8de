import { createHash } from "node:crypto";

/** Names exactly this setup: where its commands or its folder change, it has to run again. */
export function setupKey(kind: "repo" | "app", commands: readonly string[], workdir = "/workspace"): string {
  if (commands.length === 0) return "-";
  return createHash("sha256")
    .update(JSON.stringify([kind, workdir, commands]))
    .digest("hex");
}
