/*
 * Leads a turn with a model that is reached over an API, as a loop: run the tool calls that are
 * open, claim waiting prompts, ask the model, and begin again until an answer leaves nothing to
 * do. All steps work on one array of messages, which grows with prompts, answers and results and
 * is folded when it nears the context window. An urgent prompt cuts the step that is under way
 * without ending the turn, while the run's own signal ends it. The same model also answers single
 * questions of the engine, without tools or a conversation.
 */
import { generateText, type ModelMessage } from "ai";
import { type RunError, type RunResult, runResultSchema } from "#shared/events/run-result.ts";
import { CHARACTERS_PER_TOKEN, estimateTokens } from "#shared/product/token-estimate.ts";
import type { RunPayload } from "../../run-payload.ts";
import { ControllerChannel } from "../controller-channel.ts";
import type { Driver, DriverOptions, HelperAnswer, HelperQuestion, Turn, TurnEnd } from "../driver.ts";
import type { ClaimedPrompt } from "../steering.ts";
import { askModel, type ModelAnswer } from "./ask-model.ts";
import { compact, estimateSize } from "./compaction.ts";
import { answerMessages, beginConversation, callIdsOf, promptMessage, repeatableAnswer } from "./conversation.ts";
import { cutTexts } from "./cut-texts.ts";
import { contextTools } from "./fresh-context.ts";
import { mcpTools } from "./mcp-tools.ts";
import { type ModelTool, modelTool } from "./model-tool.ts";
import { type RunModel, runModel } from "./run-model.ts";
import { runOpenCalls } from "./tool-calls.ts";
import { UsageAccount, usedBy } from "./usage-account.ts";

/** A model that has not come to an end by then goes in circles. */
const MAX_STEPS = 200;

/** Works with a model that only answers: its tools run here. */
export class ApiDriver implements Driver {
  readonly #model: Promise<RunModel>;
  readonly #run: RunPayload["input"];
  /**
   * Of the turn that began last; windUp does nothing before there is one.
   */
  #usage: UsageAccount | null = null;

  constructor({ payload, environment, log }: DriverOptions) {
    this.#run = payload.input;
    this.#model = runModel(payload, environment, log);
    // Without a handler, a failure that comes before anybody awaits the model would count as an
    // unhandled rejection. The stored promise still rejects for lead and answer.
    this.#model.catch(() => {}); // Whoever needs it hears of it.
  }

  async lead(turn: Turn, signal: AbortSignal): Promise<TurnEnd> {
    const tools = [...turn.tools.map(modelTool), ...(await mcpTools(turn))];
    const { queryId: runId, localChannel } = this.#run;
    // A helper's turn leaves nothing behind that the thread keeps.
    const channel = localChannel && turn.runId === runId ? new ControllerChannel({ ...localChannel, runId }) : null;
    const usage = new UsageAccount(turn);
    this.#usage = usage;
    return await new ApiTurn({ driver: this, model: await this.#model, turn, tools, channel, usage, signal }).lead();
  }

  async windUp(): Promise<void> {
    this.#usage?.cutOpen();
  }

  async answer({ instructions, prompt }: HelperQuestion, abortSignal: AbortSignal): Promise<HelperAnswer> {
    const { client: model } = await this.#model;
    const { text, usage } = await generateText({ model, instructions, prompt, abortSignal });
    return { text, tokens: usedBy(usage, instructions + prompt, text) };
  }
}

type ApiTurnOptions = {
  driver: Driver;
  model: RunModel;
  turn: Turn;
  tools: ModelTool[];
  /** Keeps what a fresh context window leaves behind; without it the model cannot begin one. */
  channel: ControllerChannel | null;
  usage: UsageAccount;
  signal: AbortSignal;
};

class ApiTurn {
  readonly #driver: Driver;
  readonly #model: RunModel;
  readonly #turn: Turn;
  readonly #tools: ReadonlyMap<string, ModelTool>;
  readonly #signal: AbortSignal;
  readonly #usage: UsageAccount;
  /**
   * Shared with turn.remember, the context tools and compaction, so it is changed in place and
   * never replaced.
   */
  readonly #messages: ModelMessage[];
  readonly #startedAt = performance.now();
  /** Claimed, and not yet part of the conversation. */
  readonly #prompts: ClaimedPrompt[] = [];
  /** Part of the conversation, but a request was stopped before the model had read them. */
  readonly #unread: ClaimedPrompt[] = [];
  #failedToolCalls = 0;
  /**
   * Replaced before each round of tools and each request, so an abort reaches only the step that
   * is under way.
   */
  #cut = new AbortController();
  /** The tokens that the provider counted, and how many messages they were. */
  #known: { tokens: number; count: number } | null = null;

  constructor({ driver, model, turn, tools, channel, usage, signal }: ApiTurnOptions) {
    this.#driver = driver;
    this.#model = model;
    this.#turn = {
      ...turn,
      // Counts failed tool results on their way out. Whatever is to be counted must therefore emit
      // through this copy of the turn, not the one that was handed in.
      emit: (event) => {
        if (event.kind === "tool.result" && !event.data.ok) this.#failedToolCalls++;
        turn.emit(event);
      },
    };
    this.#signal = signal;
    this.#usage = usage;
    this.#messages = beginConversation(turn);
    // The ids already in use must be in the set before the first answer comes, since
    // repeatableAnswer works with the same set.
    for (const id of this.#messages.flatMap(callIdsOf)) turn.callIds.add(id);
    turn.remember(this.#messages);
    const own = channel
      ? contextTools({
          runId: turn.runId,
          channel,
          messages: this.#messages,
          inputBudget: model.inputBudget,
          // Measures the messages it is given, or else the conversation as it stands.
          size: (messages) => (messages ? this.#estimate(messages) : this.#size()),
          onFresh: () => {
            this.#known = null;
          },
        })
      : [];
    // On equal names the later entry wins, so the context tools take precedence over the turn's.
    this.#tools = new Map([...tools, ...own].map((tool) => [tool.name, tool]));
  }

  async lead(): Promise<TurnEnd> {
    // Listens just as long as the turn is led, whether it ends well or throws.
    const stopListening = this.#turn.steering.onWaiting((isUrgent) => {
      if (isUrgent) this.#interrupt();
    });
    try {
      return await this.#lead();
    } finally {
      stopListening();
    }
  }

  async #lead(): Promise<TurnEnd> {
    let answer: ModelAnswer | null = null;
    // At the checks below, `steps` is the number of requests made so far: 0 on the first pass, 1
    // after the first answer.
    for (let steps = 0; ; steps++) {
      const ranTools = await this.#runTools();
      // Claimed after the tools, so what the person wrote while they ran goes out with their
      // results.
      this.#prompts.push(...(await this.#turn.steering.claim()));
      // A prompt that came during the last answer keeps the turn going, even if the model asked
      // for no tools.
      if (answer && !ranTools && this.#prompts.length === 0) return this.#end(answer, steps);
      // Reached with work still to do after request 200. That answer's tools have run by then, but
      // the model is not asked again.
      if (answer && steps === MAX_STEPS) return this.#end({ ...answer, finishReason: "step-cap" }, steps);
      answer = await this.#ask();
    }
  }

  async #runTools(): Promise<boolean> {
    // Either signal stops the tools, but only the run's own makes the check below throw. After a
    // cut the loop goes on and takes in the prompt that caused it.
    const signal = AbortSignal.any([this.#signal, this.#newCut()]);
    const { seesImages } = this.#model;
    const { emit, results } = this.#turn;
    const ran = await runOpenCalls(this.#messages, { tools: this.#tools, seesImages, emit, results, signal });
    this.#signal.throwIfAborted();
    return ran;
  }

  async #ask(): Promise<ModelAnswer> {
    // Must come before the splice in the next statement, which empties the list while moving the
    // prompts to the unread ones.
    this.#messages.push(...this.#prompts.map((prompt) => promptMessage(this.#turn.runId, prompt)));
    this.#unread.push(...this.#prompts.splice(0));
    // Comes after the prompts were added, so that their size counts too.
    await this.#makeRoom();
    const answer = await askModel({
      model: this.#model,
      turn: this.#turn,
      messages: this.#messages,
      promptTokens: this.#size(),
      tools: this.#tools,
      usage: this.#usage,
      signal: this.#signal,
      cut: this.#newCut(),
      onRead: () => {
        // Tells of the prompts only once the model has read them. Those from a request that was
        // stopped earlier are still in the list and are told of along with the new ones.
        for (const prompt of this.#unread.splice(0)) this.#turn.steering.delivered(prompt);
      },
    });
    // With no message there is nothing to add, and the conversation stays as it was sent.
    if (!answer.message) return answer;
    const message = repeatableAnswer(answer.message, this.#turn.callIds);
    this.#messages.push(...answerMessages(message));
    const { conversationTokens: tokens } = this.#usage;
    // Counts up to and including the answer. If it stands at index 10, the count is 11, and
    // everything from index 11 on is estimated. An answer without a finish reason leaves the older
    // figure in place.
    if (answer.finishReason && tokens > 0) this.#known = { tokens, count: this.#messages.indexOf(message) + 1 };
    return answer;
  }

  /**
   * Folds the older part of the conversation when the next request would fill too much of the context window, and cuts
   * what is too long in the rest.
   */
  async #makeRoom(): Promise<void> {
    const { contextWindow, inputBudget } = this.#model;
    // Without known limits nothing is folded, and the request goes out at whatever size it has.
    if (contextWindow === null || inputBudget === null) return;
    const fromTokens = this.#size();
    if (fromTokens <= inputBudget) return;
    await compact(this.#messages, {
      driver: this.#driver,
      turn: this.#turn,
      signal: this.#signal,
      fromTokens,
      contextWindow,
      inputBudget,
      runId: this.#turn.runId,
    });
    // The counted tokens belonged to messages that were folded, so the next size is an estimate of
    // everything.
    this.#known = null;
    // Folding may not be enough, for example when one recent result is huge. An excess of 1,000
    // tokens is turned into that many times CHARACTERS_PER_TOKEN to cut.
    const excess = this.#size() - inputBudget;
    if (excess > 0) await cutTexts(this.#messages, excess * CHARACTERS_PER_TOKEN, this.#turn.results);
  }

  /** About how many tokens the next request takes. */
  #size(): number {
    // The provider's count already covers the instructions and tools, so only newer messages are
    // added: 5,000 counted and 300 estimated give 5,300.
    if (this.#known) return this.#known.tokens + estimateSize(this.#messages.slice(this.#known.count));
    return this.#estimate(this.#messages);
  }

  #estimate(messages: ModelMessage[]): number {
    // The instructions and the tool descriptions go along with each request, so they take room
    // besides the messages.
    const fixed = this.#turn.systemPrompt + JSON.stringify([...this.#tools.values()]);
    return estimateTokens(fixed) + estimateSize(messages);
  }

  /** Stops what goes on for a prompt that the person wants taken at once. */
  async #interrupt(): Promise<void> {
    const prompts = await this.#turn.steering.claim();
    // Stored before the abort, so that the loop finds them when the stopped step returns.
    this.#prompts.push(...prompts);
    // If the loop has claimed the prompts first, this claim comes back empty and nothing is
    // stopped.
    if (prompts.length > 0) this.#cut.abort(new Error("The person sent a message, so this was stopped."));
  }

  #newCut(): AbortSignal {
    this.#cut = new AbortController();
    return this.#cut.signal;
  }

  #end(answer: ModelAnswer, steps: number): TurnEnd {
    const { text, finishReason, providerReason, responseId, resolvedModel } = answer;
    const { contextTokens, firstRequestTokens, total: usage, accounting: usageAccounting } = this.#usage;
    // An empty answer is a failure only if it was the turn's sole request and the turn did not
    // resume a paused one.
    const shortfall = shortfallOf(answer, steps === 1 && !this.#turn.resume);
    // A shortfall makes the outcome an error, yet the text so far, the usage and the step count
    // are still reported. A finish reason that the schema does not know becomes "other".
    const result: RunResult = {
      outcome: shortfall ? "error" : "done",
      ...(shortfall && { error: { ...shortfall, message: `${this.#model.label}: ${shortfall.message}` } }),
      stopReason: runResultSchema.shape.stopReason.safeParse(finishReason).data ?? "other",
      finalMessage: text,
      usage,
      usageAccounting,
      elapsedMs: Math.round(performance.now() - this.#startedAt),
      model: this.#turn.model,
      cost: 0,
      contextWindow: this.#model.contextWindow ?? undefined,
      contextTokens,
      firstRequestTokens,
      failedToolCalls: this.#failedToolCalls,
      providerDetails: {
        provider: this.#model.provider,
        responseId,
        resolvedModel,
        stopReason: providerReason ?? null,
        numTurns: steps,
      },
    };
    return { kind: "done", data: { result } };
  }
}

/** What keeps the model's last words from being the end of its work; null when they are that. */
function shortfallOf({ text, finishReason, providerReason }: ModelAnswer, isFirst: boolean): RunError | null {
  const stopped = (message: string): RunError => ({ code: "MODEL_STOPPED", message });
  switch (finishReason) {
    case "length":
      return stopped("The answer became too long and was cut off. Ask the model to go on.");
    case "content-filter":
      return stopped("The provider's content filter stopped the answer.");
    case "step-cap":
      return stopped(
        `The model took ${MAX_STEPS} steps without coming to an end. Ask it to go on if it is on its way.`,
      );
    case "error":
      return stopped(`The provider broke the answer off${providerReason ? ` (${providerReason})` : ""}.`);
    // Any other finish reason counts as a proper end, unless the first answer holds nothing but
    // white space.
    default:
      // After work with tools a model may have nothing to add.
      return isFirst && !text.trim() ? { code: "EMPTY_MODEL_RESPONSE", message: "The model gave no answer." } : null;
  }
}
