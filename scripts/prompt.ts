// Prints the whole system prompt of a run, to be read by people:
//   npx node scripts/prompt.ts [--engine claude-code|codex|api] [--mode implementing] [--folder] [--no-thread-tools] [--strategy orchestrated] [--brevity terse]
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { buildRunPayload } from "#lib/agent-runs/payload/run-payload.ts";
import { threadRunSettingsSchema } from "#shared/product/run-settings.ts";
import { Execution } from "../src/controller/execution/execution.ts";
import { Controller } from "../src/controller/facade/controller.ts";

const { values } = parseArgs({
  options: {
    engine: { type: "string", default: "claude-code" },
    mode: { type: "string", default: "implementing" },
    strategy: { type: "string", default: "direct" },
    brevity: { type: "string", default: "standard" },
    folder: { type: "boolean", default: false },
    "thread-tools": { type: "boolean", default: true },
  },
  allowNegative: true,
});
const engines: Record<string, string> = {
  "claude-code": "claude-code:sonnet",
  codex: "codex:gpt-5.5",
  api: "api:custom-openai/qwen3:8b",
};

const { payload } = buildRunPayload({
  runId: "run",
  threadId: "thread",
  installationId: "installation",
  intent: { engineId: engines[values.engine]!, prompt: "", mode: values.mode },
  target: values.folder
    ? { place: "directory", path: "/Users/ada/shop", cwd: "/Users/ada/shop/web" }
    : { place: "sandbox", container: "container" },
  localModel: { contextWindow: 32_768, vision: false },
  roles: { input: {} },
  runSettings: threadRunSettingsSchema.parse({
    brevity: values.brevity,
    orchestration: { strategy: values.strategy },
  }),
  ...(values["thread-tools"] && {
    threadMcp: {
      serverUrl: "http://127.0.0.1:1",
      token: "token",
      scriptsDir: "/app",
      tools: await servedTools(),
    },
  }),
});
console.log(payload.input.systemPrompt);

/** The tools of a thread, as far as the application has them. */
async function servedTools(): Promise<string[]> {
  const dataDir = mkdtempSync(join(tmpdir(), "tarnwick-prompt-"));
  const controller = await Controller.open(dataDir);
  try {
    return new Execution(controller, { env: process.env, engineDir: "", repoRoot: null, capturePlaywrightDir: null })
      .agentTools.threadMcp.tools;
  } finally {
    await controller.close();
    rmSync(dataDir, { recursive: true });
  }
}
