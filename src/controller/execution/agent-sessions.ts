import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import type { SourceEnvironment } from "#lib/agent-engines/account-environment.ts";
import { removeSessionTranscript } from "#lib/agent-engines/engine/claude-code/session-transcript.ts";

/** Below the data directory. Each run has a folder there as long as its agents may have left something. */
const FOLDERS = ["claude-sessions", "codex-sessions"];

type AgentSessionsOptions = {
  dataDir: string;
  /** Tells where Claude Code keeps sessions: with the person's own. */
  env: SourceEnvironment;
};

/** What agents keep of runs, so that these can go on after a pause. It holds all that they read. */
export class AgentSessions {
  readonly #options: AgentSessionsOptions;

  constructor(options: AgentSessionsOptions) {
    this.#options = options;
  }

  /** Removes the sessions of a run and of its sub-agents. */
  async remove(runId: string): Promise<void> {
    const { dataDir, env } = this.#options;
    const folders = FOLDERS.map((name) => join(dataDir, name, runId));
    const left = await Promise.all(folders.map((folder) => readdir(folder).catch(() => [])));
    const sessions = new Set([runId, ...left.flat()]);
    await Promise.all([...sessions].map((id) => removeSessionTranscript(id, env)));
    // Last, since they tell what may be left.
    await Promise.all(folders.map((folder) => rm(folder, { recursive: true, force: true })));
  }

  /** Removes what is left of runs that have ended. */
  async removeLeft(hasEnded: (runId: string) => boolean): Promise<void> {
    const { dataDir } = this.#options;
    const left = await Promise.all(FOLDERS.map((name) => readdir(join(dataDir, name)).catch(() => [])));
    for (const runId of new Set(left.flat())) if (hasEnded(runId)) await this.remove(runId);
  }
}
