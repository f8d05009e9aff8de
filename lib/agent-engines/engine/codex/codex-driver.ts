/*
 * Connects the general agent driver to Codex: it starts the program, leads a turn with it and
 * keeps that turn at hand, so that `windUp` can reach it from outside.
 */
import { AgentDriver } from "../agents/agent-driver.ts";
import type { ProgramStart } from "../agents/program-start.ts";
import type { DriverOptions, Turn, TurnEnd } from "../driver.ts";
import { CodexProgram } from "./codex-program.ts";
import { CodexTurn } from "./codex-turn.ts";

/** Works with the person's Codex. */
export class CodexDriver extends AgentDriver<CodexProgram> {
  /**
   * Stays set after its turn has ended, until the next one replaces it.
   */
  #leading: CodexTurn | undefined;

  constructor(options: DriverOptions) {
    const binary = options.environment["TARN_CODEX_BIN"];
    super(options, { id: "codex", label: "Codex", binary, started: options.started?.codex });
  }

  protected start(start: ProgramStart): Promise<CodexProgram> {
    return CodexProgram.start(start);
  }

  protected async leadWith(program: CodexProgram, turn: Turn, signal: AbortSignal): Promise<TurnEnd> {
    // `using` disposes of the turn on leaving the method, so the `await` in the return is needed:
    // without it the turn would be disposed of while still being led.
    using leading = new CodexTurn({ program, turn, signal, taskModels: this.taskModels });
    this.#leading = leading;
    return await leading.lead();
  }

  async windUp(): Promise<void> {
    await this.#leading?.windUp();
  }
}
