import { onScopeDispose, type Ref, ref, shallowRef, watch } from "vue";

/** What the controller does with prompts that wait, under a hold that keeps them from starting meanwhile. */
type QueuedPromptsService = {
  hold(runId: string): Promise<{ holdToken: string; prompt: string }>;
  renew(runId: string, holdToken: string): Promise<{ ok: boolean }>;
  release(runId: string, holdToken: string): Promise<unknown>;
  update(runId: string, holdToken: string, prompt: string): Promise<unknown>;
  remove(runId: string, holdToken: string): Promise<unknown>;
};

type Hold = { runId: string; holdToken: string };

/** A hold lasts a minute; so there is time for a second try. */
const RENEW_MS = 20_000;

/** Keeps one queued prompt from starting while the person has it open on a page that is `shown`. */
export function useQueuedPromptHold(service: QueuedPromptsService, shown: Readonly<Ref<boolean>> = ref(true)) {
  const prompt = shallowRef<string | null>(null);
  /** The prompt went its way although the person had it open: their machine slept, say. */
  const lost = ref(false);
  let held: Hold | null = null;
  let opening = 0;
  let renewing: ReturnType<typeof setInterval> | undefined;

  async function renew({ runId, holdToken }: Hold): Promise<void> {
    try {
      const { ok } = await service.renew(runId, holdToken);
      if (!ok && held?.holdToken === holdToken) lost.value = true;
    } catch {
      // The next one may come through.
    }
  }

  // Who is elsewhere for longer does not keep the queue waiting. Until the prompt has started, they can go on with it.
  watch(shown, (isShown) => {
    if (isShown && held) void renew(held);
  });

  function letGo(): Hold | null {
    opening++;
    clearInterval(renewing);
    prompt.value = null;
    const former = held;
    held = null;
    return former;
  }

  /** Gives the prompt back to the queue as it was. */
  function close(): void {
    const former = letGo();
    if (former) service.release(former.runId, former.holdToken).catch(() => {}); // then it lapses within a minute
  }
  onScopeDispose(close);

  async function end(change: (hold: Hold) => Promise<unknown>): Promise<void> {
    const hold = held!;
    try {
      await change(hold);
    } catch (error) {
      void renew(hold); // it may have failed because the prompt no longer waits
      throw error;
    }
    letGo();
  }

  return {
    /** The open prompt as the controller has it. */
    prompt,
    lost,
    /** Fails when the prompt has already started, or is open somewhere else. */
    async open(runId: string): Promise<void> {
      close();
      lost.value = false;
      const current = opening;
      const { holdToken, prompt: text } = await service.hold(runId);
      if (current !== opening) {
        await service.release(runId, holdToken);
        return;
      }
      const hold = { runId, holdToken };
      held = hold;
      prompt.value = text;
      renewing = setInterval(() => {
        if (shown.value) void renew(hold);
      }, RENEW_MS);
    },
    close,
    save: (text: string) => end(({ runId, holdToken }) => service.update(runId, holdToken, text)),
    remove: () => end(({ runId, holdToken }) => service.remove(runId, holdToken)),
  };
}
