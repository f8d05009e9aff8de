/*
 * Fits Claude Code into the shared agent driver: tells the base class which binary it runs and
 * under which id, starts the program, and leads a turn on it.
 */
import { AgentDriver } from "../agents/agent-driver.ts";
import type { ProgramStart } from "../agents/program-start.ts";
import type { DriverOptions, Turn, TurnEnd } from "../driver.ts";
import { ClaudeCodeProgram } from "./claude-code-program.ts";
import { ClaudeCodeTurn } from "./claude-code-turn.ts";

/** Works with the person's Claude Code. */
export class ClaudeCodeDriver extends AgentDriver<ClaudeCodeProgram> {
  constructor(options: DriverOptions) {
    const binary = options.environment["TARN_CLAUDE_CODE_BIN"];
    super(options, { id: "claude-code", label: "Claude Code", binary, started: options.started?.["claude-code"] });
  }

  protected start(start: ProgramStart): Promise<ClaudeCodeProgram> {
    return ClaudeCodeProgram.start(start);
  }

  protected async leadWith(program: ClaudeCodeProgram, turn: Turn, signal: AbortSignal): Promise<TurnEnd> {
    // `using` disposes of this object when the method is left, and the `await` in the return holds
    // that back until lead() has settled.
    using leading = new ClaudeCodeTurn({ program, turn, signal, taskModels: this.taskModels });
    return await leading.lead();
  }
}
