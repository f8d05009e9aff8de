/*
 * Gives a scripted answer the wire form of four model interfaces. A caller maps the wanted tools
 * to calls with `callsFor`, puts them into an `Answer`, and picks a `Protocol` by path from
 * `MODEL_PROTOCOLS`. `whole` turns that answer into the complete reply; for a stream, `events`
 * takes this same reply apart again and `frame` writes each event as text. So `events` relies on
 * the exact shape that its own `whole` made, and the two have to change together. Nothing is kept
 * between requests.
 */
import { randomUUID } from "node:crypto";

interface Call {
  name: string;
  namespace?: string;
  input: object;
  /** Stands for the input, when the model writes something else than the JSON of an object. */
  json?: string | undefined;
  /**
   * Read by chat completions alone; the other protocols make up their own or have none.
   */
  id?: string | undefined;
  /** Set when the model may call tools only from a script. */
  script?: string;
}

/** One answer of the model, before a protocol gives it its form. */
export interface Answer {
  model: string;
  reasoning: string;
  text: string;
  calls: Call[];
  /**
   * `cached` is a part of `input`, not added to it.
   */
  usage: { input: number; cached: number; output: number };
  /** Why it ends, in the words of the protocol, when that is neither its own end nor a tool call. */
  stop?: string | undefined;
}

/** `whole` makes the answer, `events` cuts it into its stream. */
interface Protocol {
  // biome-ignore lint/suspicious/noExplicitAny: each protocol reads only the answers that it made itself.
  events(whole: any): Iterable<any>;
  whole(answer: Answer): object;
  failure(error: { type: string; message: string }): object;
  frame(event: { type?: string } | string): string;
  /** Whether the event carries words of the answer. */
  // biome-ignore lint/suspicious/noExplicitAny: as above.
  speaks(event: any): boolean;
  contentType: string;
  streamsUnasked?: boolean;
  /** Why the provider takes no such request, if it does not. */
  refusal?(body: object): string | null;
}

const id = (prefix: string) => `${prefix}_${randomUUID().replaceAll("-", "")}`;
/**
 * `json` wins even when it is an empty string, so a test can send broken arguments.
 */
const argumentsOf = ({ json, input }: Pick<Call, "json" | "input">) => json ?? JSON.stringify(input);
/**
 * Cuts a text into words that keep the white space before them, and the last one also what follows
 * it, so the pieces of a text with words join up to it again: "Hi there " becomes "Hi" and " there
 * ". An empty text gives no pieces, and so no deltas.
 */
const pieces = (text: string) => text.match(/\s*\S+\s*$|\s*\S+/g) ?? [];

const serverSentEvents = {
  contentType: "text/event-stream",
  failure: (error: object) => ({ type: "error", error }),
  frame(event: { type?: string } | string) {
    // A bare string such as "[DONE]" must not be quoted as JSON.
    if (typeof event === "string") return `data: ${event}\n\n`;
    return `${event.type ? `event: ${event.type}\n` : ""}data: ${JSON.stringify(event)}\n\n`;
  },
};

const anthropicMessages: Protocol = {
  ...serverSentEvents,
  // Walks the request in the order tools, system, messages and collects the lifetime of each cache
  // mark, 5m where none is given. Five marks are refused, and so is 5m followed by 1h, while 1h
  // followed by 5m passes.
  refusal(body) {
    const { tools, system, messages } = body as Record<string, unknown>;
    const times: string[] = [];
    // Used for its walk alone; the text is dropped. The replacer has to return the value, or the
    // walk would not go deeper.
    JSON.stringify([tools, system, messages], (key, value) => {
      if (key === "cache_control") times.push(value.ttl ?? "5m");
      return value;
    });
    if (times.length > 4) return `A maximum of 4 blocks with cache_control may be provided. Found ${times.length}.`;
    // With a single 1h the indexes are 0 and -1, which would look mixed without the `includes`
    // check.
    const isMixed = times.lastIndexOf("1h") > times.indexOf("5m") && times.includes("5m");
    return isMixed ? "A ttl='1h' cache_control block must not come after a ttl='5m' cache_control block." : null;
  },
  speaks: (event) => event.delta?.type === "text_delta",
  whole({ model, reasoning, text, calls, usage }) {
    const content = [
      ...(reasoning ? [{ type: "thinking", thinking: reasoning, signature: "c2lnbmVk" }] : []),
      ...(text ? [{ type: "text", text }] : []),
      ...calls.map(({ name, input, json }) => ({ type: "tool_use", id: id("toolu"), name, input, json })),
    ];
    // Cached tokens are taken out of the input count here, unlike in the OpenAI forms: 10 of input
    // with 4 cached are reported as 6 and 4.
    return {
      id: id("msg"),
      type: "message",
      role: "assistant",
      model,
      content,
      stop_reason: calls.length > 0 ? "tool_use" : "end_turn",
      stop_sequence: null,
      usage: {
        input_tokens: usage.input - usage.cached,
        cache_read_input_tokens: usage.cached,
        output_tokens: usage.output,
      },
    };
  },
  // Opens each block empty and then fills it, since a client adds the deltas to what the start
  // gave. A block that started full would end up with its text twice.
  *events(message) {
    const { content, stop_reason, stop_sequence, usage } = message;
    yield { type: "message_start", message: { ...message, content: [], stop_reason: null } };
    for (const [index, block] of content.entries()) {
      const { empty, deltas } = anthropicDeltas(block);
      yield { type: "content_block_start", index, content_block: { ...block, ...empty } };
      for (const delta of deltas) yield { type: "content_block_delta", index, delta };
      yield { type: "content_block_stop", index };
    }
    yield { type: "message_delta", delta: { stop_reason, stop_sequence }, usage };
    yield { type: "message_stop" };
  },
};

type AnthropicBlock =
  | { type: "thinking"; thinking: string; signature: string }
  | { type: "text"; text: string }
  | { type: "tool_use"; input: object; json?: string };

function anthropicDeltas(block: AnthropicBlock): { empty: object; deltas: object[] } {
  if (block.type === "text") {
    return { empty: { text: "" }, deltas: pieces(block.text).map((text) => ({ type: "text_delta", text })) };
  }
  if (block.type === "tool_use") {
    const written = { type: "input_json_delta", partial_json: argumentsOf(block) };
    // Setting `json` to undefined keeps it out of the sent event, since `whole` leaves it on the
    // block for `argumentsOf` to read.
    return { empty: { input: {}, json: undefined }, deltas: [written] };
  }
  const thoughts = pieces(block.thinking).map((thinking) => ({ type: "thinking_delta", thinking }));
  const signed = { type: "signature_delta", signature: block.signature };
  return { empty: { thinking: "", signature: "" }, deltas: [...thoughts, signed] };
}

const openAiResponses: Protocol = {
  ...serverSentEvents,
  speaks: (event) => event.type === "response.output_text.delta",
  whole({ model, reasoning, text, calls, usage }) {
    const output = [
      ...(reasoning ? [{ type: "reasoning", id: id("rs"), summary: [{ type: "summary_text", text: reasoning }] }] : []),
      ...(text
        ? [
            {
              type: "message",
              id: id("msg"),
              role: "assistant",
              content: [{ type: "output_text", text, annotations: [] }],
            },
          ]
        : []),
      ...calls.map(({ name, namespace, input, json, script }) => {
        const call = { id: id("fc"), call_id: id("call"), name, namespace, status: "completed" };
        // A scripted call carries its script as plain text, so the call's own `input` and `json`
        // are not used here.
        if (script) return { type: "custom_tool_call", ...call, input: script };
        return { type: "function_call", ...call, arguments: argumentsOf({ json, input }) };
      }),
    ];
    return {
      id: id("resp"),
      object: "response",
      created_at: 0,
      status: "completed",
      model,
      output,
      usage: {
        input_tokens: usage.input,
        input_tokens_details: { cached_tokens: usage.cached },
        output_tokens: usage.output,
        total_tokens: usage.input + usage.output,
      },
    };
  },
  *events(response) {
    yield { type: "response.created", response: { ...response, status: "in_progress", output: [], usage: null } };
    for (const [output_index, item] of response.output.entries()) {
      const { empty, kind, text } = openAiDeltas(item);
      // Both indexes are 0 because `whole` writes one content part or one summary part per item,
      // on which `openAiDeltas` relies too.
      const place = { item_id: item.id, output_index, content_index: 0, summary_index: 0 };
      yield { type: "response.output_item.added", output_index, item: { ...item, ...empty } };
      // `kind` completes the event's name: "output_text" gives `response.output_text.delta`, the
      // one that `speaks` looks for.
      for (const delta of pieces(text)) yield { type: `response.${kind}.delta`, ...place, delta };
      yield { type: "response.output_item.done", output_index, item };
    }
    yield { type: "response.completed", response };
  },
};

type OpenAiItem =
  | { type: "reasoning"; summary: { text: string }[] }
  | { type: "message"; content: { text: string }[] }
  | { type: "function_call"; arguments: string }
  | { type: "custom_tool_call"; input: string };

function openAiDeltas(item: OpenAiItem): { empty: object; kind: string; text: string } {
  switch (item.type) {
    case "reasoning":
      return { empty: { summary: [] }, kind: "reasoning_summary_text", text: item.summary[0]!.text };
    case "message":
      return { empty: { content: [] }, kind: "output_text", text: item.content[0]!.text };
    case "function_call":
      return { empty: { arguments: "" }, kind: "function_call_arguments", text: item.arguments };
    case "custom_tool_call":
      return { empty: { input: "" }, kind: "custom_tool_call_input", text: item.input };
  }
}

const chatCompletions: Protocol = {
  ...serverSentEvents,
  // The usage chunk has no choices and "[DONE]" is a string, hence the optional steps.
  speaks: (event) => Boolean(event.choices?.[0]?.delta.content),
  // A given `stop` wins over both defaults, also when there are calls.
  whole({ model, reasoning, text, calls, usage, stop = calls.length > 0 ? "tool_calls" : "stop" }) {
    const tool_calls = calls.map(({ name, input, json, id: callId = id("call") }) => {
      return { id: callId, type: "function", function: { name, arguments: argumentsOf({ json, input }) } };
    });
    const message = {
      role: "assistant",
      content: text,
      ...(reasoning && { reasoning }),
      ...(calls.length > 0 && { tool_calls }),
    };
    return {
      id: id("chatcmpl"),
      object: "chat.completion",
      created: 0,
      model,
      choices: [{ index: 0, message, finish_reason: stop }],
      usage: {
        prompt_tokens: usage.input,
        prompt_tokens_details: { cached_tokens: usage.cached },
        completion_tokens: usage.output,
        total_tokens: usage.input + usage.output,
      },
    };
  },
  // Sends reasoning, then text, then calls, and after them the reason for the end, the usage in a
  // chunk without choices, and the closing mark.
  *events({ choices, usage, ...completion }) {
    const [{ message, finish_reason }] = choices;
    const chunk = (parts: object[], more?: object) => {
      return { ...completion, object: "chat.completion.chunk", choices: parts, ...more };
    };
    const part = (delta: object) => {
      return chunk([{ index: 0, delta: { role: "assistant", ...delta }, finish_reason: null }]);
    };
    for (const reasoning of pieces(message.reasoning ?? "")) yield part({ reasoning });
    for (const content of pieces(message.content)) yield part({ content });
    // A call goes out in one chunk with its full arguments; `index` tells several calls apart.
    for (const [index, call] of (message.tool_calls ?? []).entries()) yield part({ tool_calls: [{ index, ...call }] });
    yield chunk([{ index: 0, delta: {}, finish_reason }]);
    yield chunk([], { usage });
    yield "[DONE]";
  },
};

const ollamaChat: Protocol = {
  contentType: "application/x-ndjson",
  streamsUnasked: true,
  failure: ({ message }) => ({ error: message }),
  frame: (event) => `${JSON.stringify(event)}\n`,
  speaks: (event) => Boolean(event.message.content),
  whole({ model, reasoning, text, calls, usage, stop = "stop" }) {
    // Arguments stay an object here, not a JSON text, so `json` has no effect.
    const tool_calls = calls.map(({ name, input }) => ({ function: { name, arguments: input } }));
    return {
      model,
      created_at: new Date(0).toISOString(),
      message: {
        role: "assistant",
        content: text,
        ...(reasoning && { thinking: reasoning }),
        ...(calls.length > 0 && { tool_calls }),
      },
      done: true,
      done_reason: stop,
      prompt_eval_count: usage.input,
      eval_count: usage.output,
    };
  },
  *events({ message, ...last }) {
    const { model, created_at } = last;
    const part = (more: object) => {
      return { model, created_at, message: { role: "assistant", content: "", ...more }, done: false };
    };
    for (const thinking of pieces(message.thinking ?? "")) yield part({ thinking });
    for (const content of pieces(message.content)) yield part({ content });
    if (message.tool_calls) yield part({ tool_calls: message.tool_calls });
    // `last` brings `done`, the reason and the counts. The message is emptied, as its words have
    // gone out already.
    yield { ...last, message: { role: "assistant", content: "" } };
  },
};

/** How the model answers on each path. */
export const MODEL_PROTOCOLS: Record<string, Protocol> = {
  "/v1/messages": anthropicMessages,
  "/v1/responses": openAiResponses,
  "/v1/chat/completions": chatCompletions,
  "/api/chat": ollamaChat,
};

interface OfferedTool {
  type?: string;
  name?: string;
  function?: { name: string };
  tools?: OfferedTool[];
}

/** Where a request lists the tools that it offers; Codex lists those of newer models among the input items. */
export interface OfferedTools {
  tools?: OfferedTool[];
  input?: string | { tools?: OfferedTool[] }[];
}

/** The calls under the names and in the namespaces in which the request offers the tools. */
export function callsFor(
  wanted: { tool: string; input?: object; json?: string; id?: string }[],
  body: OfferedTools,
): Call[] {
  // `input` may be a plain string, which offers no tools.
  const items = Array.isArray(body.input) ? body.input.flatMap((item) => item.tools ?? []) : [];
  const offered = [...(body.tools ?? []), ...items].flatMap((entry): { name: string; namespace?: string }[] => {
    // A namespace is unfolded into its tools, which keep its name beside their own.
    if (entry.type === "namespace") {
      return (entry.tools ?? []).map(({ name = "" }) => ({ name, namespace: entry.name ?? "" }));
    }
    return [{ name: entry.function?.name ?? entry.name ?? "" }];
  });
  return wanted.map(({ tool, input = {}, json, id }) => {
    // The first offered name that fits is taken, whether it equals the wanted one or ends in it:
    // "greet" finds "mcp__greeting__greet".
    const match = offered.find(({ name }) => name === tool || name.endsWith(`__${tool}`));
    // An agent may also let the model call tools only from a script, which it hands to the tool "exec".
    const exec = match ? undefined : offered.find(({ name }) => name === "exec");
    // "greet" with the name Ada becomes `text(await tools.greet({"name":"Ada"}));`. The script
    // uses the wanted name, as no offered one matched.
    if (exec) return { ...exec, input, script: `text(await tools.${tool}(${JSON.stringify(input)}));` };
    // `match` comes after `name` to replace it with the offered name. Without a match the tool is
    // called as wanted, which lets a test call one that was not offered.
    return { name: tool, ...match, input, json, id };
  });
}
