import { z } from "zod";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import { timeLimit } from "#shared/time-limit.ts";
import { sleep } from "#shared/waiting.ts";
import type { ControllerChannel } from "./controller-channel.ts";

/** Docker may be updating itself, or the person has to start it. */
const PATIENCE_MS = 5 * 60_000;
const RETRY_MS = 2_000;

const answerSchema = z.object({ problem: z.string().nullable() });

export type SandboxRevivalOptions = {
  channel: Pick<ControllerChannel, "post">;
  emit(event: TarnEvent): void;
  /** Ends the run, which can do nothing more. */
  giveUp(message: string): void;
  /** Aborts with the run. */
  signal: AbortSignal;
  patienceMs?: number;
};

/** Has the controller start a sandbox again that ended under its run, and waits until it runs. */
export async function reviveSandbox(options: SandboxRevivalOptions): Promise<void> {
  const { channel, emit, giveUp, signal, patienceMs = PATIENCE_MS } = options;
  const tell = (label: string, note?: string) => emit({ kind: "status", data: { label, ...(note && { note }) } });
  tell("Starting the sandbox again");
  let told: string | undefined;
  for (const late = timeLimit(patienceMs); ; await sleep(RETRY_MS, signal)) {
    signal.throwIfAborted();
    const { problem } = await channel
      .post("/api/internal/sandbox-revival", {}, answerSchema, { signal, timeoutMs: null })
      .catch(() => ({ problem: "Tarnwick did not answer." }));
    if (problem === null) return;
    signal.throwIfAborted();
    if (late.aborted) {
      const message = `The sandbox ended in the middle of this run and could not be started again: ${problem} The files are as the run left them. Send a prompt to go on.`;
      giveUp(message);
      throw new Error(message);
    }
    if (problem !== told) tell("Waiting for the sandbox", problem);
    told = problem;
  }
}
