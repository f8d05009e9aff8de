import { coerce, gte } from "semver";
import type { SourceEnvironment } from "#lib/agent-engines/account-environment.ts";
import { startAgentProcess } from "#lib/agent-engines/agent-process.ts";
import { buildClaudeCodeEnvironment } from "#lib/agent-engines/claude-code/environment.ts";
import { type Fields, fieldsOf, parseFields, recordsOf, textOf } from "#lib/agent-engines/loose-json.ts";
import { inFolderOfItsOwn } from "#lib/agent-engines/own-folder.ts";
import { collectLines } from "#lib/desktop-agent/request-lines.ts";
import { timeLimit } from "#shared/time-limit.ts";

const TIMEOUT_MS = 10_000;
const ACCOUNT_MODELS_MIN_CLI = "2.1.309";
const MODELS_REQUEST_ID = "tarn-models";
const MODEL_VALUE = /^[a-z0-9][a-z0-9._-]*(\[1m\])?$/i;
const MODEL_VALUE_MAX = 100;
const CLAUDE_MODEL = /^claude-[a-z0-9.[\]-]+$/i;

/** A model that the person's account has. */
export type AccountModel = {
  /** What Claude Code is asked for, often an alias. */
  value: string;
  /** The model that it then runs. */
  resolvedModel: string;
  efforts: string[];
};

/**
 * The models of the account that Claude Code is signed in to: none when it does not tell, null when it does not answer in
 * time. Never fails.
 */
export function discoverClaudeCodeModels(binary: string, source: SourceEnvironment): Promise<AccountModel[] | null> {
  const late = timeLimit(TIMEOUT_MS);
  return inFolderOfItsOwn("claude-models", async (folder) => {
    const agent = startAgentProcess({
      binary,
      args: DISCOVERY_ARGS,
      cwd: folder,
      env: { ...buildClaudeCodeEnvironment(binary, source), TMPDIR: folder },
      signal: late,
    });
    let models: AccountModel[] | null = null;
    const takeLine = collectLines((line) => {
      const { type, response } = parseFields(line) ?? {};
      const answer = fieldsOf(response);
      if (type !== "control_response" || answer["request_id"] !== MODELS_REQUEST_ID) return;
      models = accountModels(fieldsOf(answer["response"]));
      void agent.end();
    });
    agent.child.stdout.on("data", takeLine);
    const request = { type: "control_request", request_id: MODELS_REQUEST_ID, request: { subtype: "initialize" } };
    agent.child.stdin.write(`${JSON.stringify(request)}\n`);
    await agent.ended;
    return models ?? (late.aborted ? null : []);
  }).catch(() => []);
}

const DISCOVERY_ARGS = [
  "-p",
  ...["--input-format", "stream-json", "--output-format", "stream-json", "--verbose"],
  ...["--tools", "", "--setting-sources", "", "--disable-slash-commands"],
  ...["--strict-mcp-config", "--mcp-config", JSON.stringify({ mcpServers: {} })],
  ...["--permission-mode", "dontAsk", "--no-session-persistence"],
];

/** The models in the answer to an "initialize" request. Older versions list others than the account has. */
export function accountModels({ claude_code_version: version, models }: Fields): AccountModel[] {
  const known = coerce(textOf(version));
  if (!known || !gte(known, ACCOUNT_MODELS_MIN_CLI)) return [];
  return recordsOf(models).flatMap((model) => {
    const value = textOf(model["value"]) ?? "";
    if (value.length > MODEL_VALUE_MAX || !MODEL_VALUE.test(value)) return [];
    const resolvedModel = textOf(model["resolvedModel"]) ?? "";
    const levels = model["supportsEffort"] === true ? model["supportedEffortLevels"] : [];
    const efforts = Array.isArray(levels) ? levels.filter((level) => /^[a-z]+$/.test(`${level}`)) : [];
    return [{ value, resolvedModel: CLAUDE_MODEL.test(resolvedModel) ? resolvedModel : value, efforts }];
  });
}
