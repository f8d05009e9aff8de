import type { Environment } from "../../account-environment.ts";
import type { RunPayload } from "../../run-payload.ts";
import { AgentDriver } from "../agents/agent-driver.ts";
import { TEMPORARY_SESSIONS } from "../agents/session-folder.ts";
import type { Turn, TurnEnd, TurnStart } from "../driver.ts";
import { ClaudeCodeProgram } from "./claude-code-program.ts";
import { ClaudeCodeTurn } from "./claude-code-turn.ts";

/** Works with the person's Claude Code. */
export class ClaudeCodeDriver extends AgentDriver<ClaudeCodeProgram> {
  constructor(payload: RunPayload, environment: Environment) {
    const binary = environment["TARN_CLAUDE_CODE_BIN"];
    super(payload, environment, { id: "claude-code", label: "Claude Code", binary });
  }

  protected start(turn: TurnStart, signal: AbortSignal): Promise<ClaudeCodeProgram> {
    const { binary, environment } = this;
    const { claudePermissionPolicy: permissionPolicy, input } = this.payload;
    const root = environment["TARN_CLAUDE_SESSIONS_DIR"] ?? TEMPORARY_SESSIONS;
    return ClaudeCodeProgram.start({ binary, environment, permissionPolicy, root, runId: input.queryId, turn, signal });
  }

  protected async leadWith(program: ClaudeCodeProgram, turn: Turn, signal: AbortSignal): Promise<TurnEnd> {
    using leading = new ClaudeCodeTurn({ program, turn, signal, taskModels: this.taskModels });
    return await leading.lead();
  }
}
