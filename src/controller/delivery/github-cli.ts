import type { GithubCliStatus } from "#ipc/github.ts";
import { SYSTEM_FOLDERS } from "#lib/agent-engines/environment.ts";
import { isModelKey } from "#lib/agent-engines/key-variables.ts";
import { GH_MISSING, KeptOutput, ToolMissing, ToolProcess } from "../base/tool-process.ts";

const GH_LIMITS = { timeoutMs: 120_000, outputBytes: 262_144 };
const MAX_LOGIN = 200;
export const GH_HOST = "github.com";
export const GH_SIGNED_OUT_FOR_FOLLOW_UP =
  "GitHub CLI is not signed in, so Tarnwick cannot follow pull requests. Run `gh auth login` in a terminal.";

const GH_MISSING_FOR_FOLLOW_UP =
  "GitHub CLI is not installed, so threads cannot open pull requests. Install GitHub CLI and run `gh auth login` in a terminal.";

/** Null for a machine without the program. The exit code is null when it took too long and was stopped. */
export type GithubCliResult = { exitCode: number | null; stdout: string; stderr: string } | null;

/** Runs the person's own GitHub CLI, which signs in by itself and has nobody to ask. */
export type GithubCli = (args: readonly string[]) => Promise<GithubCliResult>;

const GITHUB_UNREACHABLE = "GitHub could not be reached. Pull requests are followed again once it can.";

const NOT_CONNECTED =
  "GitHub is not connected, so this thread cannot open a pull request. Run `gh auth login` in a terminal, then try again.";

const QUIET = {
  GH_PROMPT_DISABLED: "1",
  GH_NO_UPDATE_NOTIFIER: "1",
  GH_NO_EXTENSION_UPDATE_NOTIFIER: "1",
  GH_SPINNER_DISABLED: "1",
  NO_COLOR: "1",
  CLICOLOR: "0",
  GIT_TERMINAL_PROMPT: "0",
  GH_PAGER: "cat",
  PAGER: "cat",
};

export function createGithubCli({ env }: { env: NodeJS.ProcessEnv }): GithubCli {
  const passed = Object.fromEntries(Object.entries(env).filter(([name]) => !isModelKey(name) && name !== "GH_REPO"));
  return async (argv) => {
    // It grows when the person's shell has told where programs are.
    const path = [env["PATH"], ...SYSTEM_FOLDERS].filter(Boolean).join(":");
    const gh = new ToolProcess({
      program: "gh",
      argv,
      cwd: "/",
      // A person's own setting could send a thread's work to another host.
      env: { ...passed, ...QUIET, GH_HOST, PATH: path },
      timeoutMs: GH_LIMITS.timeoutMs,
      endsWithThisProcess: true,
    });
    const stdout = new KeptOutput(gh.stdout, GH_LIMITS.outputBytes);
    const stderr = new KeptOutput(gh.stderr, GH_LIMITS.outputBytes);
    try {
      const exitCode = await gh.ended;
      return { exitCode, stdout: stdout.text, stderr: gh.errorText(stderr) };
    } catch (error) {
      if (error instanceof ToolMissing) return null;
      throw error;
    }
  };
}

/** The sign-in that GitHub CLI holds, which needs no network; empty without one. Null on a machine without the program. */
async function heldToken(gh: GithubCli): Promise<string | null> {
  const answer = await gh(["auth", "token", "--hostname", GH_HOST]);
  return answer && (answer.exitCode === 0 ? answer.stdout.trim() : "");
}

/** What keeps a pull request from being opened; null when GitHub CLI is there and signed in. */
export async function githubCliProblem(
  gh: GithubCli,
): Promise<{ reason: "gh-missing" | "gh-signed-out"; message: string } | null> {
  const token = await heldToken(gh);
  if (token === null) return { reason: "gh-missing", message: GH_MISSING };
  return token ? null : { reason: "gh-signed-out", message: NOT_CONNECTED };
}

/** As whom the person is signed in to GitHub. Never fails. */
export async function githubCliStatus(gh: GithubCli): Promise<GithubCliStatus> {
  const answer = await gh(["api", "user", "--jq", ".login"]).catch(() => null);
  if (!answer) return { state: "missing", login: null, message: GH_MISSING_FOR_FOLLOW_UP };
  const login = answer.stdout.trim().slice(0, MAX_LOGIN);
  if (answer.exitCode === 0 && login) return { state: "ready", login, message: null };
  const isRefused = /\bHTTP 401\b/.test(answer.stderr);
  if (!isRefused && (await heldToken(gh).catch(() => null)))
    return { state: "unreachable", login: null, message: GITHUB_UNREACHABLE };
  return { state: "signed-out", login: null, message: GH_SIGNED_OUT_FOR_FOLLOW_UP };
}
