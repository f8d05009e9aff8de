import { DockerUnavailable } from "../adapters/docker/docker-program.ts";
import { reasonOf } from "../failure-text.ts";
import type { IdleSleep } from "./idle-sleep.ts";
import type { EngineParts } from "./sandbox-steps.ts";

/**
 * Removes the containers of sandboxes that nobody comes back to soon. The files are not in there, nor is what services
 * stored, so that a thread which comes back is set up again.
 */
export class LeftSandboxes {
  readonly #parts: EngineParts;
  readonly #idleSleep: Pick<IdleSleep, "isInUse">;

  constructor(parts: EngineParts, idleSleep: Pick<IdleSleep, "isInUse">) {
    this.#parts = parts;
    this.#idleSleep = idleSleep;
  }

  /** Gives whether any went. It never fails. */
  async remove(): Promise<boolean> {
    const { context } = this.#parts;
    const { workspace } = context.deps.containers;
    let hasRemoved = false;
    for (const workspaceId of [...workspace.sleepingWorkspaces(), ...workspace.runningWorkspaces()]) {
      try {
        hasRemoved = (await this.#removeIfLeft(workspaceId)) || hasRemoved;
      } catch (error) {
        // The next pass tries again.
        if (!(error instanceof DockerUnavailable))
          context.log(`Could not remove the containers of a sandbox that nobody needs (${reasonOf(error)}).`);
      }
    }
    return hasRemoved;
  }

  async #removeIfLeft(workspaceId: string): Promise<boolean> {
    const { context, reads, recreation, workflows } = this.#parts;
    const { activity, containers, sandboxes } = context.deps;
    const sandboxId = sandboxes.sandboxOfWorkspace(workspaceId);
    if (sandboxId === null) return false;
    // A thread that was just archived may come back at once, so its container is only stopped at first.
    const isLeft = () =>
      activity.abandoned?.(sandboxId) ||
      (activity.archived?.(sandboxId) && containers.workspace.receipt(workspaceId)?.phase === "created");
    if (!isLeft() || this.#idleSleep.isInUse(sandboxId)) return false;
    return workflows.run(sandboxId, () =>
      workflows.changing(sandboxId, async () => {
        if (!isLeft() || this.#idleSleep.isInUse(sandboxId, { queued: true })) return false;
        if (!(await containers.workspace.replace(workspaceId))) return false;
        recreation.forget(workspaceId);
        await reads.releasePreviews(workspaceId);
        reads.forgetSummary(sandboxId);
        activity.changed?.(sandboxId);
        return true;
      }),
    );
  }
}
