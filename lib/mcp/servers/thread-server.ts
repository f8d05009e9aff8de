/*
 * Offers a run the tools of its thread that it may have, and carries out their calls by asking the
 * application. threadServer reads the environment once and from then on works with a fixed map of
 * tools and a fixed listing. A call is checked against its tool's input, then sent to the tool's
 * route or handed to the tool's own function, and toResult makes MCP content of the answer.
 * Failures are thrown, and ToolProtocol tells them to the agent.
 */
import { z } from "zod";
import { misfit } from "#lib/agent-engines/engine/call-tool.ts";
import { inputSchemaOf } from "#lib/agent-engines/engine/input-schema.ts";
import { questionAskSchema } from "#shared/events/asks.ts";
import { THREAD_TOOLS } from "../tools/table.ts";
import type { ThreadTool } from "../tools/tool.ts";
import type { Answer } from "./application.ts";
import { Application } from "./application.ts";
import type { ServedTool, ServedTools, ToolCall, ToolCallResult } from "./tool-protocol.ts";

/**
 * Images that don't fit this shape cause no failure: toResult then leaves them in the JSON and
 * shows no pictures.
 */
const imagesSchema = z.array(z.object({ filename: z.string(), mediaType: z.string(), data: z.string() }));

const environmentSchema = z.object({
  TARN_QUERY_ID: z.string(),
  TARN_SERVER_URL: z.string(),
  TARN_THREAD_MCP_TOKEN: z.string(),
  /** The names of the tools that the run may have. */
  TARN_THREAD_TOOLS_ALLOW: z.string(),
});

const questionSchema = questionAskSchema.omit({ token: true });

/** Has the person answer a question that a call depends on. The application itself knows what they said. */
export type AskPerson = (
  question: z.infer<typeof questionSchema>,
  call: ToolCall,
  signal: AbortSignal,
) => Promise<unknown>;

/** The tools with which a run reaches its thread. Without somebody to ask, what needs the person's word is left undone. */
export function threadServer(
  variables: Readonly<Record<string, string | undefined>>,
  askPerson: AskPerson | null = null,
): ServedTools {
  // A missing variable throws here, before any message is read.
  const environment = environmentSchema.parse(variables);
  const application = new Application({
    runId: environment.TARN_QUERY_ID,
    serverUrl: environment.TARN_SERVER_URL,
    token: environment.TARN_THREAD_MCP_TOKEN,
  });
  const allowed = new Set(environment.TARN_THREAD_TOOLS_ALLOW.split(","));
  // A name in the variable that the table doesn't have is dropped without a word.
  const tools = new Map<string, ThreadTool>(Object.entries(THREAD_TOOLS).filter(([name]) => allowed.has(name)));
  const list = Array.from(tools, listed);
  return {
    name: "thread",
    list: () => list,
    async call(call, signal) {
      const { name, arguments: args } = call;
      const tool = tools.get(name);
      if (!tool) throw new Error(`There is no tool ${name}.`);
      const reason = misfit({ name, input: tool.input }, args);
      if (reason !== null) throw new Error(reason);
      const ask = (fields: Answer) =>
        application.ask(tool.route, fields, { signal, ...(tool.waits && { timeoutMs: null }) });
      // A tool without a function of its own has its arguments sent to its route as they are.
      const work = () => tool.call?.(args, ask, signal) ?? ask(args);
      let answer = await work();
      const question = questionSchema.safeParse(answer["question"]).data;
      if (question && askPerson) {
        const answered = await askPerson(question, call, signal);
        // The whole call is done again, not resumed, since the application keeps what the person
        // said. The second answer's question is not put to anyone. The spread comes first so that
        // answered wins over a field of the same name.
        answer = { ...(await work()), answered };
      }
      // A question is kept from the agent even when there was nobody to ask. A field of that name
      // that doesn't fit questionSchema is ordinary data and stays.
      const { question: _, ...told } = answer;
      return toResult(tool, question ? told : answer);
    },
  };
}

function listed([name, { description, input, changes }]: [string, ThreadTool]): ServedTool {
  const annotations = { readOnlyHint: changes === "nothing" };
  return { name, description, inputSchema: inputSchemaOf({ input }), annotations };
}

/** An agent reads a record as JSON, a document as it is, and sees pictures. */
function toResult({ document }: ThreadTool, answer: Answer): ToolCallResult {
  if (document) return { content: [{ type: "text", text: answer[document] }] };
  const { data: images = [] } = imagesSchema.safeParse(answer["images"]);
  const shown = images.length > 0 ? { ...answer, images: images.map(({ filename }) => filename) } : answer;
  return {
    content: [
      { type: "text", text: JSON.stringify(shown) },
      ...images.map(({ mediaType: mimeType, data }) => ({ type: "image", mimeType, data })),
    ],
  };
}
