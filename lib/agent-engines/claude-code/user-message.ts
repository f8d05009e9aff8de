export type ClaudeContent =
  | string
  | (
      | { type: "text"; text: string; cache_control?: object }
      | { type: "image"; source: { type: "base64"; media_type: string; data: string } }
    )[];

export type ClaudeDelivery = {
  /** Names the message in its receipt. */
  uuid?: string;
  /** Cuts off what the model is saying. Otherwise the message waits for the end of the step. */
  priority?: "now";
};

/** The line of standard input that hands Claude Code a prompt. */
export function claudeUserMessage(content: ClaudeContent, delivery: ClaudeDelivery = {}): string {
  const message = { type: "user", message: { role: "user", content }, client_composed: true, ...delivery };
  return `${JSON.stringify(message)}\n`;
}
