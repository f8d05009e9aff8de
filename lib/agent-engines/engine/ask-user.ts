import { questionAskSchema } from "#shared/events/asks.ts";
import type { Questions } from "./questions.ts";
import type { EngineTool } from "./tool.ts";

const inputSchema = questionAskSchema.omit({ token: true });

/** The tool with which a model asks the person. */
export function askUserTool(questions: Questions): EngineTool<typeof inputSchema> {
  return {
    name: "AskUser",
    // Not Codex's own tool of that name, which its models have only at times.
    wireName: "request_user_input",
    description:
      "Ask the person a question and wait for the answer. Use it when the work cannot go on well without a decision that only they can make. " +
      "Put the whole question in `prompt`, and offer likely answers in `options`; a free answer is always possible. " +
      "For several questions at once, or for choices that need explaining, fill `questions` as well.",
    input: inputSchema,
    // A run pauses on a question, so nothing else is to run beside it.
    changes: true,
    async run(input, use) {
      const answer = await questions.ask({ ask: input, toolName: "AskUser", args: input }, use);
      return { ok: true, content: [{ type: "text", text: answer }], result: answer };
    },
  };
}
