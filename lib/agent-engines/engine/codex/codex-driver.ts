import type { Environment } from "../../account-environment.ts";
import type { RunPayload } from "../../run-payload.ts";
import { AgentDriver } from "../agents/agent-driver.ts";
import { TEMPORARY_SESSIONS } from "../agents/session-folder.ts";
import type { Turn, TurnEnd, TurnStart } from "../driver.ts";
import { CodexProgram } from "./codex-program.ts";
import { CodexTurn } from "./codex-turn.ts";

/** Works with the person's Codex. */
export class CodexDriver extends AgentDriver<CodexProgram> {
  constructor(payload: RunPayload, environment: Environment) {
    super(payload, environment, { id: "codex", label: "Codex", binary: environment["TARN_CODEX_BIN"] });
  }

  protected start({ runId: turnId }: TurnStart, signal: AbortSignal): Promise<CodexProgram> {
    const { binary, environment } = this;
    const root = environment["TARN_CODEX_SESSIONS_DIR"] ?? TEMPORARY_SESSIONS;
    return CodexProgram.start({ binary, environment, root, runId: this.payload.input.queryId, turnId, signal });
  }

  protected async leadWith(program: CodexProgram, turn: Turn, signal: AbortSignal): Promise<TurnEnd> {
    using leading = new CodexTurn({ program, turn, signal, taskModels: this.taskModels });
    return await leading.lead();
  }
}
