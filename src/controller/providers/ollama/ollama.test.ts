/*
 * Runs the Ollama provider and its interface against a scripted HTTP server, and checks the two
 * pure context functions with tables. withOllama builds the server, a temporary folder and a
 * provider that looks in no install places, so the tests that use it do not depend on what this
 * machine has installed. Tests of an absent server build the provider themselves, with a base URL
 * where nothing is expected to answer.
 */
import { readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { providerDetailSchema } from "#ipc/provider.ts";
import { modelServer } from "#test/model-server.ts";
import { temporaryFolder } from "#test/temporary-folder.ts";
import { effectiveContext } from "./model-option.ts";
import { OllamaInterface } from "./native-interface.ts";
import { OllamaProvider } from "./provider.ts";
import { contextInLog } from "./server-context.ts";

type Pulled = { name: string; tools?: boolean; numCtx?: number; length?: number };

/** Ollama with these models. Its own setting for the context comes from the environment. */
async function withOllama(pulled: Pulled[], { setting = "", loaded = {} as Record<string, number> } = {}) {
  // By default a model has tools and a maximum of 131,072 tokens, well above the settings used
  // here, so a test's own numbers decide the outcome.
  const models = pulled.map(({ name, tools = true, length = 131_072 }) => ({
    name,
    capabilities: tools ? ["completion", "tools", "vision"] : ["completion"],
    details: { family: "scripted", parameter_size: "8B", quantization_level: "Q4_K_M", context_length: length },
  }));
  // The extra entry has a size but no name. It must be dropped, so that a list with nothing else
  // still reads as "no models yet". The "?" in the parameters is no digit, so num_ctx is then
  // unknown.
  const { url } = await modelServer([], {
    "/api/tags": { models: [...models, { size: 1 }] },
    "/api/ps": { models: Object.entries(loaded).map(([name, context_length]) => ({ name, context_length })) },
    // One answer serves all models of a test.
    "/api/show": { parameters: `stop  "x"\nnum_ctx    ${pulled.find(({ numCtx }) => numCtx)?.numCtx ?? "?"}` },
  });
  const folder = await temporaryFolder();
  const ollama = new OllamaProvider({
    localAiFile: join(folder, "local-ai.json"),
    env: { HOME: folder, OLLAMA_CONTEXT_LENGTH: setting },
    baseUrl: `${url}/v1/`,
    places: [],
  });
  return { ollama, url, folder };
}

test("models with tools and enough context are offered, and their runs know what they get", async () => {
  const { ollama, folder, url } = await withOllama([{ name: "a:8b" }, { name: "b:8b", tools: false }], {
    setting: "65536",
  });
  // Two checks at once both write the same local-ai.json, and the file must still be whole
  // afterwards.
  const [{ status, runtime }] = await Promise.all([ollama.check(), ollama.check()]);
  expect(providerDetailSchema.parse({ ...status, checkedAt: 0 })).toMatchObject({
    state: "ready",
    message: "Ollama 0.30.0 is running with 1 model Tarn can use.",
    models: [
      {
        value: "api:custom-openai/a:8b",
        description: "Ollama on this Mac · 8B · Q4_K_M",
        order: 300,
        contextWindow: 65_536,
        availability: { state: "ready" },
      },
      { availability: { message: "This model cannot call tools, which Tarn needs. Pick another model." } },
    ],
  });
  const localAiFile = join(folder, "local-ai.json");
  // Only a:8b reaches the runtime. Its window is the server's 65,536, as that is below the model's
  // 131,072.
  expect(runtime).toEqual({ localAiFile, localModels: { "a:8b": { contextWindow: 65_536, vision: true } } });
  expect(JSON.parse(await readFile(localAiFile, "utf8"))).toEqual({ baseUrl: `${url}/v1/` });
  // The mask leaves out the file type bits. What remains must allow reading and writing to the
  // owner alone.
  expect((await stat(localAiFile)).mode & 0o777).toBe(0o600);
});

test("a model of which the list tells nothing is asked about itself", async () => {
  // An empty capabilities list counts as no answer, so the tools and vision expected here can only
  // come from /api/show.
  const { url } = await modelServer([], {
    "/api/tags": { models: [{ name: "a:8b", capabilities: [] }] },
    "/api/show": { capabilities: ["completion", "tools", "vision"] },
  });
  expect(await new OllamaInterface(url).models()).toMatchObject([{ name: "a:8b", tools: true, vision: true }]);
});

// The rows reach the different messages of noUsableModels. In the last one the server would give
// 65,536, but the model is loaded with 4,096 now, and that lower figure decides.
test.each([
  ["nothing", [], {}, "Ollama has no models yet."],
  ["no tools", [{ name: "a:8b", tools: false }], {}, "None of your Ollama models can call tools"],
  ["little context", [{ name: "a:8b", numCtx: 8_192 }], {}, "None of your Ollama models can run Tarn yet"],
  ["unknown context", [{ name: "a:8b" }], {}, "None of your Ollama models can run Tarn yet"],
  ["a small window now", [{ name: "a:8b" }], { setting: "65536", loaded: { "a:8b": 4_096 } }, "None of your"],
] as const)("models with %s cannot be used, and the person reads what to do", async (_what, pulled, more, message) => {
  const { ollama } = await withOllama([...pulled], more);
  const { status, runtime } = await ollama.check();
  expect(status).toMatchObject({
    state: "no-models",
    version: "0.30.0",
    message: expect.stringMatching(`^${message}`),
  });
  expect(runtime).toEqual({});
});

test("a server that does not answer is started or installed", async () => {
  const folder = await temporaryFolder();
  const place = join(folder, "ollama");
  const off = {
    localAiFile: "",
    env: {},
    baseUrl: "http://127.0.0.1:9/v1",
    places: [place],
    platform: "linux",
  } as const;
  expect((await new OllamaProvider(off).check()).status).toMatchObject({ state: "not-installed" });
  // An empty file is enough to count as installed, because the provider only tests whether the
  // place can be accessed.
  await writeFile(place, "");
  const installed = new OllamaProvider(off);
  expect((await installed.check()).status).toMatchObject({ state: "not-running", recovery: ["start", "check"] });
  // The platform is "linux", so start rejects before it runs any command.
  await expect(installed.start()).rejects.toThrow("Start Ollama, then check again.");
});

// Each row adds the loaded window, the server's context and the expected result. The first shows
// the model's maximum capping its own setting, the second the loaded window winning over the
// server, and the last that a maximum alone does not tell the context.
test.each([
  [{ configuredContext: 65_536, contextLength: 40_960 }, 8_192, 4_096, 40_960],
  [{ configuredContext: null, contextLength: null }, 4_096, 65_536, 4_096],
  [{ configuredContext: null, contextLength: 131_072 }, null, 65_536, 65_536],
  [{ configuredContext: null, contextLength: 131_072 }, null, null, null],
])("%j, loaded with %s on a server of %s, has %s", (model, loaded, ofServer, tokens) => {
  expect(effectiveContext(model, loaded, ofServer)).toBe(tokens);
});

const STARTED_AT = Date.parse("2026-01-10T10:00:00Z");
/**
 * Every log opens with an entry from the day before that sets 8,192. No row expects that number,
 * so a reader that took the first setting it found would fail.
 */
const log = (time: string, setting: string, version = "0.30.0") =>
  [
    `time=2026-01-09T08:00:00Z level=INFO msg="server config" env="map[OLLAMA_CONTEXT_LENGTH:8192]"`,
    `time=${time} level=INFO msg="server config" env="map[OLLAMA_CONTEXT_LENGTH:${setting} OLLAMA_HOST:x]"`,
    `time=${time} level=INFO msg="Listening on 127.0.0.1:11434 (version ${version})"`,
    `time=${time} level=INFO msg="vram-based default context" total_vram="32 GiB" default_num_ctx=32768`,
  ].join("\n");

// Entries 4 seconds after the start belong to the server, those 11 seconds after it do not. A
// setting of 0 gives way to default_num_ctx, hence 32,768.
test.each([
  ["its setting", log("2026-01-10T10:00:04Z", "65536"), 65_536],
  ["what fits its memory", log("2026-01-10T10:00:04Z", "0"), 32_768],
  ["nothing, when it is another server's", log("2026-01-10T10:00:11Z", "65536"), null],
  ["nothing, when it is another version's", log("2026-01-10T10:00:04Z", "65536", "0.29.0"), null],
  ["nothing, when it begins later", "Listening", null],
])("a server's log tells %s", (_what, text, tokens) => {
  expect(contextInLog(text, "0.30.0", STARTED_AT)).toBe(tokens);
});
