/*
 * Runs Claude Code's usage command without a model turn and reads the percentages from its printed
 * text. The command's JSON envelope is checked first, and then its result is matched line by line.
 * Failed runs, unexpected envelopes and texts without a usage line all throw, so a caller never
 * gets an empty list of windows.
 */
import type { SubscriptionUsage } from "#ipc/provider.ts";
import type { SourceEnvironment } from "#lib/agent-engines/account-environment.ts";
import { runAgentCommand } from "#lib/agent-engines/agent-command.ts";
import { buildClaudeCodeEnvironment } from "#lib/agent-engines/claude-code/environment.ts";
import { type Fields, fieldsOf } from "#lib/agent-engines/loose-json.ts";

const TIMEOUT_MS = 8_000;
const MAX_OUTPUT = 128 * 1_024;
/**
 * "Current session: 42% used · resets 3pm" gives the label "Current session", the percent "42" and
 * the reset text "3pm". The reset part may be absent.
 */
const WINDOW = /^(Current (?:session|week)(?: \([\w .-]+\))?): ([\d.]+)% used(?: · resets (.+))?$/;

/** How much of the person's Claude subscription is used. */
export async function readClaudeUsage(
  binary: string,
  source: SourceEnvironment,
  signal: AbortSignal,
): Promise<SubscriptionUsage> {
  const env = buildClaudeCodeEnvironment(binary, source);
  const { ok, stdout } = await runAgentCommand({
    binary,
    args: USAGE_ARGS,
    env,
    cwd: env["HOME"]!,
    timeoutMs: TIMEOUT_MS,
    maxOutput: MAX_OUTPUT,
    signal,
  });
  if (!ok) throw new Error("Claude subscription usage is unavailable.");
  return parseUsage(fieldsOf(JSON.parse(stdout)), new Date());
}

const USAGE_ARGS = [
  ...["-p", "--output-format", "json", "--setting-sources", ""],
  ...["--strict-mcp-config", "--mcp-config", JSON.stringify({ mcpServers: {} }), "--tools", ""],
  ...["--no-session-persistence", "--", "/usage"],
];

/** The usage that Claude Code's own command prints. An answer that a model gave is none. */
export function parseUsage(answer: Fields, now: Date): SubscriptionUsage {
  const { type, is_error: isError, num_turns: turns, total_cost_usd: cost, result } = answer;
  // Zero turns and zero cost show that no model ran. Without this test, prose from a model could
  // match the pattern below.
  if (type !== "result" || isError !== false || turns !== 0 || cost !== 0 || typeof result !== "string") {
    throw new Error("Claude usage is unavailable.");
  }
  const windows = result.split("\n").flatMap((line) => {
    // A line that does not match leaves the label undefined and is skipped; a match without a
    // reset time gets null.
    const [, label, percent, resets = null] = WINDOW.exec(line.trim()) ?? [];
    if (!label) return [];
    const usedPercent = Number(percent);
    // Written as a negated range so that NaN fails too: the pattern lets "1.2.3" through, and
    // Number makes NaN of it.
    if (!(usedPercent >= 0 && usedPercent <= 100)) throw new Error("Invalid Claude usage.");
    return [{ label, usedPercent, resets }];
  });
  if (windows.length === 0) throw new Error("Claude did not return subscription usage.");
  return { checkedAt: now.toISOString(), windows };
}
