import type { Environment } from "../../account-environment.ts";
import type { TaskRoleModels } from "../../agent-tools.ts";
import { runCliOneShotTurn } from "../../one-shot/run-one-shot.ts";
import type { RunPayload } from "../../run-payload.ts";
import type { Driver, DriverOptions, HelperAnswer, HelperQuestion, Turn, TurnEnd } from "../driver.ts";
import type { ProgramStart } from "./program-start.ts";

const ANSWER_LIMITS = { silenceMs: 120_000, maxWallMs: 300_000 };

type Agent<Program> = {
  id: "codex" | "claude-code";
  label: string;
  binary: string | undefined;
  /** The program that was started for the run's own turn. */
  started: Promise<Program> | undefined;
};

/** Works with an agent that is a program of its own. Its model gets our tools and no others. */
export abstract class AgentDriver<Program extends AsyncDisposable> implements Driver {
  protected readonly payload: RunPayload;
  protected readonly environment: Environment;
  protected readonly binary: string;
  readonly #id: Agent<Program>["id"];
  #started: Promise<Program> | undefined;

  constructor({ payload, environment }: DriverOptions, { id, binary, label, started }: Agent<Program>) {
    if (!binary) throw new Error(`${label} is not ready on this Mac.`);
    this.payload = payload;
    this.environment = environment;
    this.binary = binary;
    this.#id = id;
    this.#started = started;
  }

  async lead(turn: Turn, signal: AbortSignal): Promise<TurnEnd> {
    const { binary, environment, payload } = this;
    const started = this.#started ?? this.start({ binary, environment, payload, turn, signal });
    this.#started = undefined;
    await using program = await started;
    return await this.leadWith(program, turn, signal);
  }

  async answer({ instructions, prompt }: HelperQuestion, signal: AbortSignal): Promise<HelperAnswer> {
    const { text, usage: tokens } = await runCliOneShotTurn({
      cliEngine: this.#id,
      binary: this.binary,
      env: this.environment,
      model: this.payload.input.model,
      systemPrompt: instructions,
      input: prompt,
      signal,
      limits: ANSWER_LIMITS,
      label: "helper",
      stopMessage: (reason) => (reason === "parent" ? "The run was stopped." : "The agent took too long to answer."),
    });
    return { text, tokens };
  }

  /** The models that the transcript shows for sub-agents. */
  protected get taskModels(): TaskRoleModels {
    const { subagent, implementerSubagent } = this.payload.input;
    return { explorer: subagent?.model, implementer: implementerSubagent?.model };
  }

  /** Starts the agent's program, which ends when the signal aborts or it is disposed of. */
  protected abstract start(start: ProgramStart): Promise<Program>;
  protected abstract leadWith(program: Program, turn: Turn, signal: AbortSignal): Promise<TurnEnd>;
}
