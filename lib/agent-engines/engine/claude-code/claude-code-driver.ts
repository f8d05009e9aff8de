import type { Log } from "#lib/log.ts";
import type { Environment } from "../../account-environment.ts";
import type { RunPayload } from "../../run-payload.ts";
import { answerInOneGo } from "../agents/one-answer.ts";
import { inSessionFolder, TEMPORARY_SESSIONS } from "../agents/session-folder.ts";
import type { Driver, HelperAnswer, HelperQuestion, Turn, TurnEnd } from "../driver.ts";
import { leadClaudeCodeTurn } from "./claude-code-turn.ts";
import { removeSessionTranscript } from "./session-transcript.ts";

/** Works with the person's Claude Code, whose model gets our tools and no others. */
export class ClaudeCodeDriver implements Driver {
  readonly #payload: RunPayload;
  readonly #environment: Environment;
  readonly #binary: string;

  constructor(payload: RunPayload, environment: Environment, _log: Log) {
    const binary = environment["TARN_CLAUDE_CODE_BIN"];
    if (!binary) throw new Error("Claude Code is not ready on this Mac.");
    this.#payload = payload;
    this.#environment = environment;
    this.#binary = binary;
  }

  async lead(turn: Turn, signal: AbortSignal): Promise<TurnEnd> {
    const { claudePermissionPolicy: permissionPolicy, input } = this.#payload;
    const root = this.#environment["TARN_CLAUDE_SESSIONS_DIR"] ?? TEMPORARY_SESSIONS;
    const taskModels = { explorer: input.subagent?.model, implementer: input.implementerSubagent?.model };
    const options = { binary: this.#binary, environment: this.#environment, permissionPolicy, taskModels };
    try {
      return await inSessionFolder({ root, runId: input.queryId, turnId: turn.runId }, (folder) =>
        leadClaudeCodeTurn({ ...options, folder, workingFolder: root, turn, signal }),
      );
    } finally {
      if (signal.reason !== "paused") await removeSessionTranscript(turn.runId, this.#environment);
    }
  }

  answer(question: HelperQuestion, signal: AbortSignal): Promise<HelperAnswer> {
    const { model } = this.#payload.input;
    const agent = { cliEngine: "claude-code" as const, binary: this.#binary, env: this.#environment, model };
    return answerInOneGo(agent, question, signal);
  }
}
