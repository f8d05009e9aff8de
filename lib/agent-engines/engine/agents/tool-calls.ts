import { callTool, failedCall, textOfOutcome } from "../call-tool.ts";
import type { Turn } from "../driver.ts";
import type { EngineTool, ToolOutcome } from "../tool.ts";

export type AgentToolCall = { id: string; tool: EngineTool | undefined; name: string; args: unknown };

type AgentToolCallsOptions = Pick<Turn, "emit" | "results"> & {
  signal: AbortSignal;
  /** Called when all calls have their results and the agent does not know the last one yet. */
  onAllDone(): Promise<void>;
};

/** Runs the tools that an agent's program asks for: those that only read at once, the others one after another. */
export class AgentToolCalls {
  readonly #options: AgentToolCallsOptions;
  readonly #results = new Map<string, unknown>();
  #open = 0;
  #lastChange: Promise<unknown> = Promise.resolve();
  #cut = new AbortController();

  constructor(options: AgentToolCallsOptions) {
    this.#options = options;
  }

  /** Runs a call until it ends or one of the signals aborts. */
  async run(call: AgentToolCall, signal?: AbortSignal): Promise<ToolOutcome> {
    this.#open++;
    const outcome = await this.#options.results.fit(await this.#run(call, signal));
    this.#open--;
    if (this.#open === 0) await this.#options.onAllDone();
    this.#results.set(call.id, outcome.result ?? textOfOutcome(outcome));
    return outcome;
  }

  /** What the transcript keeps of a call. An agent tells it with the pictures that only the model needs. */
  takeResult(id: string): unknown {
    const result = this.#results.get(id);
    this.#results.delete(id);
    return result;
  }

  /** Ends what runs, with the reason as its result. */
  cut(reason: string): void {
    this.#cut.abort(new Error(reason));
    this.#cut = new AbortController();
  }

  #run({ id, tool, name, args }: AgentToolCall, signal?: AbortSignal): Promise<ToolOutcome> {
    if (!tool) return Promise.resolve(failedCall(`There is no tool ${name}.`));
    const signals = [this.#options.signal, this.#cut.signal, ...(signal ? [signal] : [])];
    const use = { id, signal: AbortSignal.any(signals), emit: this.#options.emit };
    if (!tool.changes) return callTool(tool, args, use);
    const outcome = this.#lastChange.then(() => callTool(tool, args, use));
    this.#lastChange = outcome;
    return outcome;
  }
}
