/*
 * Takes one run from its payload to its last frame. The payload is checked, a Run is built and
 * led, and an error on the way becomes the frame that ends the run. A stop from the controller
 * reaches the run through a signal.
 */
import { PROVIDER_HEADERS_TIMEOUT, ProviderHeadersTimeout } from "#lib/ai-models/model-fetch.ts";
import type { Environment } from "../account-environment.ts";
import { runPayloadSchema } from "../run-payload.ts";
import type { StartedAgent } from "./agents/start-agent.ts";
import { engineLog } from "./engine-log.ts";
import { Frames } from "./frames.ts";
import type { Instructions } from "./payload-line.ts";
import { Run } from "./run.ts";

export type RunStart = Instructions & {
  environment: Environment;
  started: StartedAgent;
  /** Ends what was started. */
  end: AbortController;
  /** Aborts when the controller stops the run. */
  stopped: AbortSignal;
};

/** Leads the one run of this process, and tells its end. */
export async function leadRun({ payload, stopped, ...start }: RunStart): Promise<void> {
  const frames = new Frames({ output: 1, log: engineLog });
  if (!payload)
    return frames.fail("INCOMPLETE_PAYLOAD", "Tarnwick closed while it handed this run over. Send the prompt again.");
  try {
    // Parsed within the try, so that a malformed payload ends the run with a frame too.
    const run = new Run({ ...start, payload: runPayloadSchema.parse(payload), frames, log: engineLog });
    // A signal that has aborted already fires no event any more, so its state is looked at first.
    if (stopped.aborted) void run.stop();
    else stopped.addEventListener("abort", () => void run.stop());
    await run.lead();
  } catch (error) {
    engineLog("The run failed.", error);
    // The timeout is recognized only as the cause of another error.
    const isUnanswered = error instanceof Error && error.cause instanceof ProviderHeadersTimeout;
    const code = isUnanswered ? PROVIDER_HEADERS_TIMEOUT : "ENGINE_FAILED";
    frames.fail(code, error instanceof Error ? error.message : String(error));
  }
}
