import type { Log } from "#lib/log.ts";
import type { Environment } from "../../account-environment.ts";
import type { RunPayload } from "../../run-payload.ts";
import { answerInOneGo } from "../agents/one-answer.ts";
import { inSessionFolder, TEMPORARY_SESSIONS } from "../agents/session-folder.ts";
import type { Driver, HelperAnswer, HelperQuestion, Turn, TurnEnd } from "../driver.ts";
import { leadCodexTurn } from "./codex-turn.ts";

/** Works with the person's Codex, whose model gets our tools and no others. */
export class CodexDriver implements Driver {
  readonly #payload: RunPayload;
  readonly #environment: Environment;
  readonly #binary: string;

  constructor(payload: RunPayload, environment: Environment, _log: Log) {
    const binary = environment["TARN_CODEX_BIN"];
    if (!binary) throw new Error("Codex is not ready on this Mac.");
    this.#payload = payload;
    this.#environment = environment;
    this.#binary = binary;
  }

  lead(turn: Turn, signal: AbortSignal): Promise<TurnEnd> {
    const { queryId: runId } = this.#payload.input;
    const root = this.#environment["TARN_CODEX_SESSIONS_DIR"] ?? TEMPORARY_SESSIONS;
    const { subagent, implementerSubagent } = this.#payload.input;
    const taskModels = { explorer: subagent?.model, implementer: implementerSubagent?.model };
    return inSessionFolder({ root, runId, turnId: turn.runId, signal }, (folder) =>
      leadCodexTurn({ binary: this.#binary, environment: this.#environment, folder, taskModels, turn, signal }),
    );
  }

  answer(question: HelperQuestion, signal: AbortSignal): Promise<HelperAnswer> {
    const { model } = this.#payload.input;
    const agent = { cliEngine: "codex" as const, binary: this.#binary, env: this.#environment, model };
    return answerInOneGo(agent, question, signal);
  }
}
