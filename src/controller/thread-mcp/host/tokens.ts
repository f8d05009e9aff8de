import { createHash, randomBytes } from "node:crypto";
import type { RunStatus } from "#ipc/runs.ts";
import { isAtWork } from "#shared/product/run-status.ts";
import type { Database } from "../../storage/database.ts";

/** How long the token of a run holds that no longer works. */
export const THREAD_MCP_TOKEN_TTL_MS = 24 * 60 * 60 * 1_000;

export type TokenVerdict = { ok: true; runId: string; threadId: string } | { ok: false; reason: "invalid" | "expired" };

/** The tokens with which runs reach their thread's tools, one for each run. Only their hashes are stored. */
export class ThreadMcpTokens {
  readonly #database: Database;
  readonly #now: () => number;

  constructor(database: Database, now: () => number = Date.now) {
    this.#database = database;
    this.#now = now;
  }

  /** Makes the run's token. An earlier one is worth nothing from then on. */
  mint(runId: string, lifetimeMs = THREAD_MCP_TOKEN_TTL_MS): string {
    const token = `twtm_${randomBytes(32).toString("base64url")}`;
    this.#database.sqlite
      .prepare(
        `INSERT INTO thread_mcp_tokens (run_id, token_hash, expires_at) VALUES (?, ?, ?)
         ON CONFLICT (run_id) DO UPDATE SET token_hash = excluded.token_hash, expires_at = excluded.expires_at`,
      )
      .run(runId, hashOf(token), this.#now() + lifetimeMs);
    return token;
  }

  verify(token: string, claimedRunId: string): TokenVerdict {
    const found = this.#database.sqlite
      .prepare(
        `SELECT run_id AS runId, thread_id AS threadId, status, expires_at AS expiresAt
         FROM thread_mcp_tokens JOIN runs ON runs.id = run_id WHERE token_hash = ?`,
      )
      .get(hashOf(token)) as { runId: string; threadId: string; status: RunStatus; expiresAt: number } | undefined;
    if (found?.runId !== claimedRunId) return { ok: false, reason: "invalid" };
    const { runId, threadId, status, expiresAt } = found;
    // A run at work may be older: its machine slept over a weekend, say.
    const holds = isAtWork(status) || expiresAt > this.#now();
    return holds ? { ok: true, runId, threadId } : { ok: false, reason: "expired" };
  }

  revoke(runId: string): void {
    this.#database.sqlite.prepare("DELETE FROM thread_mcp_tokens WHERE run_id = ?").run(runId);
  }
}

const hashOf = (token: string) => createHash("sha256").update(token).digest("hex");
