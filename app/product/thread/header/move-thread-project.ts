/*
 * Starts a thread's first prompt anew in another project. `move` stops the run if asked, hands the
 * prompt over, and then navigates to the new thread page. The prompt is handed over before the
 * navigation and taken back if that does not succeed, so that it is not left waiting for a later
 * page.
 */
import { ref } from "vue";
import { toast } from "#kit/toast.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import type { Navigation } from "../../shell/base/navigation/navigation.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { PromptHandOver } from "../new/prepared-prompt.ts";

type MoveOptions = {
  /** The thread's first prompt of a person. */
  source(): ConversationRun | null;
  /** Fails when the run could not be stopped. */
  stopRun(): Promise<void>;
  navigation: Pick<Navigation, "navigate">;
  handOver: Pick<PromptHandOver, "begin" | "cancel">;
};

/** Begins the thread again in another project; this one stays as it is. */
export function useMoveThreadProject({ source, stopRun, navigation, handOver }: MoveOptions) {
  const open = ref(false);
  const moving = ref(false);

  function fail(title: string, error: unknown): void {
    // An empty message becomes undefined, so the toast has no blank description.
    toast.error(title, { description: failureMessage(error, "") || undefined });
  }

  async function start(run: ConversationRun, projectId: string): Promise<void> {
    const { id: runId, prompt, attachments } = run;
    const prepared = handOver.begin({ runId, prompt, attachments, autoSubmit: true });
    try {
      // A navigation can also be declined without an error, and then nothing is told.
      if (!(await navigation.navigate({ kind: "new-thread", projectId }))) handOver.cancel(prepared);
    } catch (error) {
      handOver.cancel(prepared);
      fail("Could not move this prompt", error);
    }
  }

  return {
    open,
    moving,
    async move({ projectId, stopRun: stops }: { projectId: string; stopRun: boolean }): Promise<void> {
      const run = source();
      // A second call during a move does nothing.
      if (!run || moving.value) return;
      moving.value = true;
      try {
        // If this fails, `start` is not reached and no prompt is handed over.
        if (stops) await stopRun();
        await start(run, projectId);
      } catch (error) {
        fail("Could not stop the run", error);
      } finally {
        moving.value = false;
        open.value = false;
      }
    },
  };
}
