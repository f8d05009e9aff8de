import type { Execution } from "../execution/execution.ts";

/** Makes the new thread's copy in the background: the person lands on the thread at once and watches it come up. */
export function startStarter({ activity, background, closed, controller }: Execution, threadId: string): void {
  if (closed) return;
  background.track(controller.prepareWorkspace(threadId).finally(() => activity.change(threadId)));
}
