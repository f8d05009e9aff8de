import { ref } from "vue";
import { toast } from "#kit/toast.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";
import type { AttachmentContent, PromptAttachment } from "#shared/product/prompt-attachments.ts";
import { failureMessage } from "../../shell/base/status/failure-message.ts";
import type { NewThread, NewThreadStarter } from "../new/new-thread-starter.ts";

type MoveOptions = {
  /** The thread's first prompt of a person. */
  source(): ConversationRun | null;
  settings(): Pick<NewThread, "modelSelection" | "modeSetting" | "runSettings">;
  loadAttachment(runId: string, attachmentId: string): Promise<AttachmentContent>;
  isRunning(): boolean;
  /** Fails when the run could not be stopped. */
  stopRun(): Promise<void>;
  starter: Pick<NewThreadStarter, "start">;
};

/** Begins the thread again in another project; this one stays as it is. */
export function useMoveThreadProject({ source, settings, loadAttachment, isRunning, stopRun, starter }: MoveOptions) {
  const open = ref(false);
  const moving = ref(false);

  async function filesOf({ id, attachments }: ConversationRun): Promise<PromptAttachment[]> {
    return Promise.all(
      attachments.map(async (file) => ({ ...(await loadAttachment(id, file.id)), byteSize: file.byteSize })),
    );
  }

  async function stop(): Promise<boolean> {
    try {
      await stopRun();
      return true;
    } catch (error) {
      toast.error("Could not stop the run", { description: failureMessage(error, "") || undefined });
      return false;
    }
  }

  return {
    open,
    moving,
    async move({ projectId, stopRun: stops }: { projectId: string; stopRun: boolean }): Promise<void> {
      const run = source();
      if (!run || moving.value) return;
      moving.value = true;
      try {
        // Before anything is stopped: a prompt without its files would be another one.
        const attachments = await filesOf(run);
        if (stops && isRunning() && !(await stop())) return;
        await starter.start({ ...settings(), projectId, prompt: { text: run.prompt, attachments } });
      } catch (error) {
        toast.error("Could not move this prompt", { description: failureMessage(error, "") || undefined });
      } finally {
        moving.value = false;
        open.value = false;
      }
    },
  };
}
