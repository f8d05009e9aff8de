/*
 * Opens a terminal for a thread after a row of checks, each of which throws `ShellUnavailable`
 * with a message for the person. Threads that work directly in a folder are refused, then missing
 * images, then a workspace that is absent, failed or still being prepared.
 */
import type { OperationReply, OperationRequest } from "#ipc/operations.ts";
import { NO_COPY } from "#shared/workspace/no-copy.ts";
import { ShellUnavailable } from "../runtime/terminals/shell-service.ts";
import { DIRECTORY_THREAD } from "../workspace/folders/directory.ts";
import { recordedPlace } from "../workspace/folders/places.ts";
import type { Execution } from "./execution.ts";

/** Opens a shell in the container of a thread that has one. */
export async function openTerminal(
  { closed, controller, runtime }: Execution,
  { threadId, ...size }: OperationRequest<"terminal.open">,
): Promise<OperationReply<"terminal.open">> {
  if (closed) throw new ShellUnavailable("Tarnwick is closing.");
  const { placeSources, threads, workspaces } = controller;
  if (threads.get(threadId).place === "directory") {
    const place = recordedPlace(placeSources, threadId);
    if (place?.place === "directory") throw new ShellUnavailable(DIRECTORY_THREAD.terminal(place.cwd));
  }
  const { state, message } = await runtime.images.status();
  if (state !== "ready") throw new ShellUnavailable(message);
  // Read after the wait for the images, so the status is that of this moment. Absent and failed
  // workspaces get the same message.
  const workspace = workspaces.forThread(threadId);
  if (!workspace || workspace.status === "error") throw new ShellUnavailable(NO_COPY);
  if (workspace.status === "preparing")
    throw new ShellUnavailable("This thread’s workspace is still being prepared. Try again in a moment.");
  // Passes on just these two fields of the workspace, and the size as it was requested.
  const { id, hostPath } = workspace;
  return runtime.terminals.open({ threadId, workspace: { id, hostPath }, ...size });
}
