/*
 * Runs Claude Code as a child process for a single turn and reduces its stream of JSON lines to
 * one text with its usage. The prompt and the MCP configuration go in as files in the turn's
 * folder, the input goes through stdin. Each line of output passes the translator, whose state
 * gathers the usage as a side effect. The outcome is judged only after the process has ended.
 */
import { writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { collectLines } from "../../desktop-agent/request-lines.ts";
import { startAgentProcess } from "../agent-process.ts";
import { buildClaudeCodeArgs } from "../claude-code/arguments.ts";
import { buildClaudeCodeEnvironment } from "../claude-code/environment.ts";
import { isSignInRefused, SIGN_IN_REFUSED, translateClaudeCodeMessage } from "../claude-code/translate.ts";
import { createClaudeCodeTranslateState } from "../claude-code/translate-state.ts";
import { claudeUserMessage } from "../claude-code/user-message.ts";
import { parseFields } from "../loose-json.ts";
import { CliOneShotError, effortFor, haveTurn, type OneShotAnswer, type OneShotTurn } from "./one-shot-turn.ts";

const EFFORTS = ["low", "medium", "high", "xhigh", "max"];

/** Asks Claude Code for one answer. */
export function runClaudeCodeTurn(turn: OneShotTurn): Promise<OneShotAnswer> {
  return haveTurn(turn, "claude-code", async (folder, watchdog) => {
    const promptFile = join(folder, "system-prompt.txt");
    const mcpFile = join(folder, "mcp.json");
    await writeFile(promptFile, turn.systemPrompt, { mode: 0o600 });
    // The configuration names no servers at all.
    await writeFile(mcpFile, JSON.stringify({ mcpServers: {} }), { mode: 0o600 });
    // A level outside EFFORTS is left out below instead of being passed on: "high" stays, an
    // unlisted word becomes undefined.
    const effort = effortFor("claude-code", turn);
    const agent = startAgentProcess({
      binary: turn.binary,
      args: buildClaudeCodeArgs({
        model: turn.model,
        promptFile,
        mcpFile,
        effort: effort && EFFORTS.includes(effort) ? effort : undefined,
        // There is nothing to ask for, and root may not use the other policy.
        permissionPolicy: "allowlist",
        streamJsonInput: true,
        webSearch: turn.webSearch ?? false,
      }),
      cwd: homedir(),
      // What it puts down goes with the folder.
      env: { ...buildClaudeCodeEnvironment(turn.binary, turn.env), TMPDIR: folder },
      signal: watchdog.signal,
      inBackground: turn.inBackground,
    });

    const state = createClaudeCodeTranslateState();
    let text = "";
    let failure: string | undefined;
    const takeLine = collectLines((line) => {
      // Comes before parsing, so a line that is no JSON object still counts as a sign of life.
      watchdog.bump();
      const message = parseFields(line);
      if (!message) return;
      if (isSignInRefused(message)) {
        // Set before the kill, and kept by the `??=` below, so an error in a later result cannot
        // replace the real cause.
        failure = SIGN_IN_REFUSED;
        agent.child.kill();
      }
      for (const event of translateClaudeCodeMessage(message, state, turn.model)) {
        if (event.kind !== "done") continue;
        // A later result replaces the text, but one without a final message leaves the earlier
        // text in place.
        text = event.data.result.finalMessage ?? text;
        failure ??= event.data.result.error?.message;
      }
    });
    agent.child.stdout.on("data", takeLine);
    // Closing stdin after the one message tells the process that no further input follows.
    agent.child.stdin.end(claudeUserMessage(turn.input));
    await agent.ended;

    // A turn that failed before it used anything reports no usage, rather than a set of zeros.
    const isUsed = Object.values(state.latestUsage).some((count) => count > 0);
    const fail = (message: string) => new CliOneShotError(message, isUsed ? state.latestUsage : undefined);
    // The stop reason goes first: a stopped process may also leave a failure or an empty text, and
    // those would hide why it ended.
    const stopped = watchdog.reason();
    if (stopped) throw fail(turn.stopMessage(stopped));
    if (failure) throw fail(failure);
    if (text.trim() === "") throw fail(agent.stderrTail() || `Claude Code ${turn.label} returned no final message`);
    return { text, usage: state.latestUsage };
  });
}
