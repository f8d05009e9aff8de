import { SandboxRefused } from "#sandbox/sandboxes/sandbox-refused.ts";
import type { BackgroundWork } from "../../base/background-work.ts";
import type { ActivityHub } from "../../streams/activity-hub.ts";
import type { ContainerRuntime } from "./container-runtime.ts";

type StarterHost = {
  activity: ActivityHub;
  background: BackgroundWork;
  runtime: Pick<ContainerRuntime, "sandboxes">;
  /** Nothing new begins any more. */
  closed: boolean;
};

/** Makes the new thread's copy and starts its apps in the background: the person lands on it and watches it come up. */
export function startStarter({ activity, background, closed, runtime }: StarterHost, threadId: string): void {
  if (closed) return;
  const start = async () => {
    try {
      await runtime.sandboxes.start(threadId);
    } catch (error) {
      // A blank project has no apps yet.
      if (!(error instanceof SandboxRefused)) throw error;
    } finally {
      activity.change(threadId);
    }
  };
  background.track(start());
}
