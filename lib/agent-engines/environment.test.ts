import { expect, test } from "vitest";
import { buildClaudeCodeEnvironment } from "./claude-code/environment.ts";
import { buildCodexEnvironment } from "./codex/environment.ts";
import { commandEnvironment } from "./command-environment.ts";
import { buildEngineEnvironment, type EngineEnvironmentInput } from "./environment.ts";

const source = {
  HOME: "/Users/ada",
  LOGNAME: "ada",
  LANG: "en_GB.UTF-8",
  CODEX_HOME: "/codex",
  CLAUDE_CONFIG_DIR: "/claude",
  OPENAI_API_KEY: "sk-own",
  SECRET: "not for engines",
};
const input: EngineEnvironmentInput = {
  engineId: "codex:gpt-5.1",
  source,
  dockerBinary: "/usr/local/bin/docker",
  engineDir: "/app/node-engine",
  codexBinary: "/opt/codex/bin/codex",
  claudeBinary: "/opt/claude/claude",
  providerKeyEnv: {
    codex: { OPENAI_API_KEY: "for codex" },
    claude: { OPENAI_API_KEY: "for claude", ANTHROPIC_API_KEY: "sk-ant" },
  },
  localAiFile: null,
  capturePlaywrightDir: null,
  claudeSessionsDir: "/data/claude-sessions",
  codexSessionsDir: "/data/codex-sessions",
  engineScratchDir: "/data/engine-scratch",
};
const SYSTEM_PATH = "/opt/homebrew/bin:/usr/local/bin:/usr/bin:/bin:/usr/sbin:/sbin";

test("a run gets the accounts of its agent and of the other one, which may work for it, and nothing else", () => {
  const environment = {
    ELECTRON_RUN_AS_NODE: "1",
    ELECTRON_NO_ASAR: "1",
    HOME: "/Users/ada",
    USER: "ada",
    LOGNAME: "ada",
    LANG: "en_GB.UTF-8",
    CODEX_HOME: "/codex",
    CLAUDE_CONFIG_DIR: "/claude",
    ANTHROPIC_API_KEY: "sk-ant",
    OPENAI_API_KEY: "for codex",
    PATH: `/usr/local/bin:/opt/codex/bin:/opt/claude:/opt/homebrew/bin:/usr/bin:/bin:/usr/sbin:/sbin`,
    TARN_NODE_ENGINE_MCP_DIR: "/app/node-engine",
    TARN_RUN_FAMILY: "codex",
    TARN_CODEX_BIN: "/opt/codex/bin/codex",
    TARN_CODEX_SESSIONS_DIR: "/data/codex-sessions",
    TARN_CLAUDE_CODE_BIN: "/opt/claude/claude",
    TARN_CLAUDE_SESSIONS_DIR: "/data/claude-sessions",
    TARN_ENGINE_SCRATCH_DIR: "/data/engine-scratch",
  };
  expect(buildEngineEnvironment(input)).toEqual(environment);
  expect(buildEngineEnvironment({ ...input, engineId: "claude-code:opus" })).toEqual({
    ...environment,
    OPENAI_API_KEY: "for claude",
    TARN_RUN_FAMILY: "claude-code",
    PATH: `/usr/local/bin:/opt/claude:/opt/codex/bin:/opt/homebrew/bin:/usr/bin:/bin:/usr/sbin:/sbin`,
  });
});

test("a run on an API model gets no agent's key", () => {
  const environment = buildEngineEnvironment({ ...input, engineId: "api:openai/gpt-5.1", dockerHost: "unix:///d" });
  expect(environment).toMatchObject({ CODEX_HOME: "/codex", DOCKER_HOST: "unix:///d" });
  expect(environment).not.toHaveProperty("OPENAI_API_KEY");
  expect(environment).not.toHaveProperty("ANTHROPIC_API_KEY");
});

test("both agents find their way through a company's proxy, and past it to the tools on this machine", () => {
  const certificates = { NODE_EXTRA_CA_CERTS: "/company.pem", SSL_CERT_FILE: "/company.pem" };
  const network = { https_proxy: "http://proxy:3128", NO_PROXY: ".company.example", ...certificates };
  const engine = buildEngineEnvironment({ ...input, source: { ...source, ...network } });
  const hosts = ".company.example,127.0.0.1,localhost";
  const expected = { ...network, NO_PROXY: hosts, no_proxy: hosts };
  expect(buildCodexEnvironment("/opt/codex/bin/codex", engine)).toMatchObject(expected);
  expect(buildClaudeCodeEnvironment("/opt/claude/claude", engine)).toMatchObject(expected);
});

test.each([
  ["codex:gpt-5.1", "Codex is not ready on this Mac."],
  ["claude-code:opus", "Claude Code is not ready on this Mac."],
  ["api:custom-openai/qwen3:8b", "Local AI is not set up on this Mac."],
  ["mock:text-only", "Mock engines do not run in Tarnwick."],
])("%s needs what this machine lacks", (engineId, message) => {
  const bare = { ...input, codexBinary: null, claudeBinary: null, dockerBinary: null };
  expect(() => buildEngineEnvironment({ ...bare, engineId })).toThrow(message);
  expect(buildEngineEnvironment({ ...bare, engineId: "api:custom-openai//marlow/qwen" })["PATH"]).toBe(SYSTEM_PATH);
});

test("an agent's commands see neither model keys, whoever has them, nor the engine's settings", () => {
  const engine = buildEngineEnvironment({ ...input, engineId: "claude-code:opus" });
  const { HOME, USER, LOGNAME, LANG, CODEX_HOME, CLAUDE_CONFIG_DIR, PATH } = engine;
  const inherited = { HOME, USER, LOGNAME, LANG, CODEX_HOME, CLAUDE_CONFIG_DIR, PATH };
  expect(commandEnvironment(engine)).toEqual(inherited);
  const shell = { PATH: "/nvm/bin", STRIPE_KEY: "own", OPENAI_API_KEY: "sk-own", ANTHROPIC_API_KEY: "sk-ant-own" };
  expect(commandEnvironment(engine, shell)).toEqual({ ...inherited, PATH: "/nvm/bin", STRIPE_KEY: "own" });
});

test("in the person's folder their own programs come first, in a container the Docker that was named", () => {
  const own = { ...input, source: { ...source, PATH: "/Users/ada/.nvm/bin:.:/usr/local/bin" } };
  const agents = "/opt/codex/bin:/opt/claude";
  const system = "/opt/homebrew/bin:/usr/bin:/bin:/usr/sbin:/sbin";
  expect(buildEngineEnvironment(own)["PATH"]).toBe(`/Users/ada/.nvm/bin:/usr/local/bin:${agents}:${system}`);
  expect(buildEngineEnvironment({ ...own, dockerHost: "unix:///d" })["PATH"]).toBe(
    `/usr/local/bin:${agents}:/Users/ada/.nvm/bin:${system}`,
  );
});
