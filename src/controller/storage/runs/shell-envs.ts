import type { ShellEnv } from "#shared/product/shell-env.ts";
import { shellEnvSchema } from "#shared/product/shell-env.ts";
import type { Connection } from "../connection.ts";
import type { Database } from "../database.ts";
import type { Run } from "./run.ts";

const REMEMBERED_SHELL_ENVS = 200;

/** The shell environments with which prompts were sent. Whole ones may hold secrets, so they are never stored. */
export class ShellEnvs {
  readonly #sqlite: Connection;
  /** The whole environments of the latest prompts. */
  readonly #remembered = new Map<string, ShellEnv>();

  constructor({ sqlite }: Database) {
    this.#sqlite = sqlite;
  }

  /** Keeps a prompt's whole shell environment until 200 later ones have come. */
  rememberShellEnv(runId: string, env: ShellEnv | undefined): void {
    if (!env) return;
    this.#remembered.delete(runId);
    this.#remembered.set(runId, env);
    const [oldest] = this.#remembered.keys();
    if (this.#remembered.size > REMEMBERED_SHELL_ENVS) this.#remembered.delete(oldest!);
  }

  /** The shell environment that the run was sent with, or what is stored of it. */
  shellEnvOf(run: Run): ShellEnv | undefined {
    return this.#remembered.get(run.id) ?? run.intent.shellEnv;
  }

  /** The shell environment for a run that was sent without one: that of the thread's newest prompt that had one. */
  latestShellEnv(threadId: string): ShellEnv | undefined {
    const latest = this.#sqlite
      .prepare(
        `SELECT id, json_extract(intent_json, '$.shellEnv') AS env FROM runs
         WHERE thread_id = ? AND parent_run_id IS NULL AND env IS NOT NULL
         ORDER BY submitted_at DESC, rowid DESC LIMIT 1`,
      )
      .get(threadId) as { id: string; env: string } | undefined;
    if (!latest) return undefined;
    return this.#remembered.get(latest.id) ?? shellEnvSchema.safeParse(JSON.parse(latest.env)).data;
  }
}
