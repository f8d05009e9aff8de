import { z } from "zod";
import { promptText } from "#lib/prompt-text.ts";
import type { ModelEndpoint } from "../classifier-http/endpoint.ts";

const MAX_OUTPUT_TOKENS = 1_024;
const INVALID = "The model did not return a valid shell command.";
/** A terminal obeys these without showing them; line feeds and tabs are part of commands. */
const CONTROL_CHARACTER = /[\0-\x08\x0b-\x1f\x7f-\x9f]/;

const replySchema = z.strictObject({
  command: z
    .string()
    .trim()
    .min(1)
    .refine((command) => !CONTROL_CHARACTER.test(command))
    .nullable(),
});

/** Has a model put what the person wants into one command for `/bin/sh`. Fails with a sentence for the person. */
export async function generateShellCommand(
  endpoint: ModelEndpoint,
  request: string,
  signal: AbortSignal,
): Promise<string> {
  const content = promptText("agent-runs/shell-command/texts/shell-command.md", { platform: process.platform });
  const { text } = await endpoint.complete({
    messages: [
      { role: "system", content },
      { role: "user", content: request },
    ],
    maxOutputTokens: MAX_OUTPUT_TOKENS,
    signal,
  });
  const { command } = readReply(text);
  if (command === null) throw new Error("The model could not generate a shell command. Try a more specific request.");
  return command;
}

function readReply(text: string): z.infer<typeof replySchema> {
  try {
    return replySchema.parse(JSON.parse(text));
  } catch {
    throw new Error(INVALID);
  }
}
