import { GH_MISSING } from "../base/tool-process.ts";
import type { GithubCli } from "../delivery/github-cli.ts";
import { GH_HOST, GH_SIGNED_OUT_FOR_FOLLOW_UP } from "../delivery/github-cli.ts";

const TOKEN_TTL_MS = 300_000;

export type TokenResult = { ok: true; token: string } | { ok: false; state: "missing" | "signed-out"; message: string };

/** The person's own GitHub token, as their GitHub CLI gives it. It is kept in memory alone, and for a few minutes. */
export class GithubToken {
  readonly #gh: GithubCli;
  readonly #now: () => number;
  #cached: { token: string; readAt: number } | null = null;
  #reading: Promise<TokenResult> | null = null;

  constructor(gh: GithubCli, now: () => number = Date.now) {
    this.#gh = gh;
    this.#now = now;
  }

  async get(): Promise<TokenResult> {
    if (this.#cached && this.#now() - this.#cached.readAt < TOKEN_TTL_MS)
      return { ok: true, token: this.#cached.token };
    this.#reading ??= this.#read().finally(() => {
      this.#reading = null;
    });
    return this.#reading;
  }

  /** Has the next call ask GitHub CLI again, as after GitHub refused the token. */
  invalidate(): void {
    this.#cached = null;
  }

  async #read(): Promise<TokenResult> {
    this.#cached = null;
    const answer = await this.#gh(["auth", "token", "--hostname", GH_HOST]);
    if (!answer) return { ok: false, state: "missing", message: GH_MISSING };
    const token = answer.exitCode === 0 ? answer.stdout.trim() : "";
    if (!token || /\s/.test(token)) return { ok: false, state: "signed-out", message: GH_SIGNED_OUT_FOR_FOLLOW_UP };
    this.#cached = { token, readAt: this.#now() };
    return { ok: true, token };
  }
}

/** Whether GitHub refused the token itself. */
export function isUnauthorized(error: unknown): boolean {
  return (
    error instanceof Error &&
    /\(401\)|\b401\b.*\b(?:bad credentials|unauthorized)\b|bad credentials/is.test(error.message)
  );
}
