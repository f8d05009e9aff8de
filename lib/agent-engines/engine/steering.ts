/** A picture that a prompt shows to the model. */
export type PromptImage = { mediaType: string; base64: string };

/** A prompt that the person sent to the working run. */
export type ClaimedPrompt = { runId: string; text: string; images: PromptImage[] };

/** How a turn learns of what the person says while it works. */
export interface Steering {
  /** Takes the prompts that wait, at every border between two steps and before the turn ends. */
  claim(): Promise<ClaimedPrompt[]>;
  /** Tells when a waiting prompt is to be claimed at once. Gives the function that ends that. */
  onUrgent(listener: () => void): () => void;
  /** Says that the prompt reached the model. Without that it runs again as a turn of its own. */
  delivered(prompt: ClaimedPrompt): void;
}
