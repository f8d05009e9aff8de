import { z } from "zod";
import type { Log } from "#lib/log.ts";
import { Emitter } from "#shared/emitter.ts";
import type { TarnEvent } from "#shared/events/tarn-event.ts";
import type { Answers } from "./answers.ts";
import type { ControllerChannel } from "./controller-channel.ts";
import { type PromptImage, parseDataUrl } from "./prompt-image.ts";

const PROMPT_WAITING = "prompt-waiting:";
const STEER_NOW = "steer-now:";

const claimedSchema = z.object({
  prompt: z
    .object({
      runId: z.string(),
      prompt: z.string(),
      attachments: z.array(z.looseObject({ url: z.string() })).default([]),
    })
    .nullable(),
});

/** A prompt that the person sent to the working run. */
export type ClaimedPrompt = { runId: string; text: string; images: PromptImage[] };

/** How a turn learns of what the person says while it works. */
export interface Steering {
  /** Takes the prompts that wait, at every border between two steps and before the turn ends. */
  claim(): Promise<ClaimedPrompt[]>;
  /** The same before the turn ends, where something is sure to come by itself. It waits for that. */
  claimLast?(): Promise<ClaimedPrompt[]>;
  /** Tells that a prompt waits, and whether it is to be claimed at once. Gives the function that ends that. */
  onWaiting(listener: (isUrgent: boolean) => void): () => void;
  /** Says that the prompt reached the model. Without that it runs again as a turn of its own. */
  delivered(prompt: ClaimedPrompt): void;
}

/** The steering of a turn that nobody speaks to. */
export const NO_STEERING: Steering = { claim: async () => [], onWaiting: () => () => {}, delivered() {} };

export type RunSteeringOptions = {
  answers: Answers;
  channel: ControllerChannel;
  /** Whether the model sees images; otherwise a prompt with some waits for its own turn. */
  supportsImages: boolean;
  emit(event: TarnEvent): void;
  log: Log;
};

/** Hears from the controller that prompts wait, and fetches them. */
export class RunSteering implements Steering {
  readonly #options: RunSteeringOptions;
  readonly #waiting = new Emitter<[isUrgent: boolean]>();

  constructor(options: RunSteeringOptions) {
    this.#options = options;
    options.answers.on((token) => {
      const isUrgent = token.startsWith(STEER_NOW);
      if (isUrgent || token.startsWith(PROMPT_WAITING)) this.#waiting.tell(isUrgent);
    });
  }

  async claim(): Promise<ClaimedPrompt[]> {
    const { channel, supportsImages, log } = this.#options;
    const claimed: ClaimedPrompt[] = [];
    try {
      // It asks without having been told: the prompt may have come before this process could hear of it.
      for (;;) {
        const { prompt } = await channel.post("/api/internal/claim-prompt", { supportsImages }, claimedSchema);
        if (!prompt) break;
        claimed.push({ runId: prompt.runId, text: prompt.prompt, images: prompt.attachments.map(toImage) });
      }
    } catch (error) {
      log("Could not ask for waiting prompts; the next step asks again.", error);
    }
    return claimed;
  }

  onWaiting(listener: (isUrgent: boolean) => void): () => void {
    return this.#waiting.on(listener);
  }

  delivered({ runId, text }: ClaimedPrompt): void {
    this.#options.emit({ kind: "prompt.injected", data: { runId, text, ts: Date.now() } });
  }
}

const toImage = ({ url }: { url: string }) => parseDataUrl(url);
