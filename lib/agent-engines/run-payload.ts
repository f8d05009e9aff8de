import { z } from "zod";
import { CHAT_PROVIDERS } from "#shared/engines/provider-catalog.ts";
import { runModeSchema } from "#shared/product/conversation.ts";
import { reasoningLevelSchema } from "#shared/product/model-effort.ts";

/** A turn of the thread that came before. An API model gets its native form where there is one. */
const contextMessageSchema = z.looseObject({
  role: z.enum(["user", "assistant"]),
  text: z.string(),
  runId: z.string().optional(),
  /** The same content in the model client's own form. */
  messages: z.array(z.unknown()).optional(),
  /** What the message stands for. */
  source: z.string().optional(),
});
export type ContextMessage = z.infer<typeof contextMessageSchema>;

const channelSchema = z.object({ serverUrl: z.string(), token: z.string() });

/** A program that serves tools over its standard input and output. */
const mcpServerSchema = z.looseObject({
  type: z.literal("local"),
  command: z.array(z.string()).min(1),
  environment: z.record(z.string(), z.string()).optional(),
  /** The tools that it has, where that is known before it starts. */
  toolCatalog: z
    .array(
      z.looseObject({
        name: z.string(),
        description: z.string().optional(),
        inputSchema: z.looseObject({}),
        annotations: z.looseObject({ readOnlyHint: z.boolean().optional() }).optional(),
      }),
    )
    .optional(),
});
export type McpServerEntry = z.infer<typeof mcpServerSchema>;

/** The model of a worker or of the advisor. */
const roleDescriptorSchema = z.looseObject({
  kind: z.enum(["cli", "api"]),
  engineId: z.string(),
  model: z.string(),
  cliEngine: z.enum(["codex", "claude-code"]).optional(),
  provider: z.string().optional(),
  /** In tokens, of a model on this machine. */
  modelLimits: z.looseObject({ context: z.number().optional() }).optional(),
  /** Of the advisor: it may look into the workspace. */
  inspectCode: z.boolean().optional(),
});
export type RoleDescriptor = z.infer<typeof roleDescriptorSchema>;

/** A model that the lead may name for a worker. */
const workerModelSchema = z.looseObject({
  engineId: z.string(),
  label: z.string(),
  aliases: z.array(z.string()).default([]),
  descriptor: roleDescriptorSchema,
});

/** A worker that the person described in a file of their own. */
const agentDefinitionSchema = z.looseObject({
  name: z.string(),
  description: z.string(),
  instructions: z.string(),
  tools: z.array(z.string()).optional(),
  model: z.string().optional(),
  reasoningLevel: reasoningLevelSchema.optional(),
});
export type AgentDefinitionEntry = z.infer<typeof agentDefinitionSchema>;

/** What is known of an API or local model. */
const modelRowSchema = z.looseObject({
  provider: z.enum(CHAT_PROVIDERS),
  modelId: z.string(),
  contextWindow: z.number().nullish(),
  metadata: z
    .looseObject({
      capabilities: z.looseObject({ input: z.looseObject({ image: z.boolean().optional() }).optional() }).optional(),
      limit: z.looseObject({ output: z.number().nullish() }).optional(),
    })
    .default({}),
});

/** What pays for the model: a key of the person, or nobody because it runs on this machine. */
const credentialSchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("api-key"), apiKey: z.string(), baseUrl: z.string().optional() }),
  z.object({ kind: z.literal("desktop-local"), provider: z.string(), label: z.string() }),
]);

const engineInputSchema = z.looseObject({
  queryId: z.string(),
  threadId: z.string(),
  prompt: z.string(),
  /** The files sent with the prompt, as data URLs. */
  attachments: z
    .array(z.object({ filename: z.string(), mediaType: z.string(), byteSize: z.number(), url: z.string() }))
    .optional(),
  /** Files of earlier prompts that the workspace lacks. */
  earlierFiles: z.array(z.object({ path: z.string(), url: z.string() })).optional(),
  executionDevice: z.object({ installationId: z.string() }).optional(),
  /** Nobody is there to answer a question. */
  omitAskUser: z.boolean().optional(),
  model: z.string(),
  mode: runModeSchema,
  modeSource: z.string(),
  toolSurface: z.string().optional(),
  systemPrompt: z.string(),
  manualGit: z.boolean().optional(),
  contextMessages: z.array(contextMessageSchema).default([]),
  threadHistoryLoaded: z.boolean().optional(),
  /** The workspace as the agent sees it. */
  workspaceContainerCwd: z.string().optional(),
  /** The person's own folder, when the run works there. */
  workspaceHostPath: z.string().optional(),
  hostShellAccess: z.enum(["workspace", "network", "full"]).optional(),
  workspaceStartDir: z.string().optional(),
  env: z.record(z.string(), z.string()).optional(),
  promptCacheKey: z.string().optional(),
  localPreviews: z.object({ origins: z.array(z.string()) }).optional(),
  /** The prompt was sent with a Live Preview open, which the run may drive. */
  livePreview: z.boolean().optional(),
  localChannel: channelSchema.optional(),
  sandboxContext: channelSchema.optional(),
  mcp: z
    .object({
      api: z.looseObject({ servers: z.record(z.string(), mcpServerSchema), names: z.array(z.string()) }),
    })
    .optional(),
  /** The skills that the model can load, each with its files' paths and texts. */
  librarySkills: z.array(z.object({ slug: z.string(), files: z.array(z.tuple([z.string(), z.string()])) })).optional(),
  workerContext: z.string().optional(),
  orchestrationStrategy: z.string().optional(),
  subagent: roleDescriptorSchema.optional(),
  implementerSubagent: roleDescriptorSchema.optional(),
  maxParallelImplementers: z.number().optional(),
  advisor: roleDescriptorSchema.optional(),
  advisorUnavailable: z.object({ reason: z.string(), engineId: z.string().optional() }).optional(),
  workerModels: z.array(workerModelSchema).optional(),
  agentDefinitions: z.array(agentDefinitionSchema).optional(),
  /** With what the engine goes on after a question that paused the run. */
  resume: z
    .object({
      messages: z.array(z.unknown()),
      toolResult: z.object({ toolCallId: z.string(), toolName: z.string(), answer: z.string() }).optional(),
    })
    .optional(),
  reasoning: z
    .looseObject({
      /** For the model client, by provider. */
      providerOptions: z.record(z.string(), z.record(z.string(), z.json())).optional(),
    })
    .optional(),
});
export type EngineInput = z.infer<typeof engineInputSchema>;

/** The one line that an engine process reads: everything it is to know of its run. */
export const runPayloadSchema = z.looseObject({
  engineId: z.string(),
  input: engineInputSchema,
  fork: z.union([z.object({ container: z.string() }), z.object({ local: z.literal(true) })]),
  /** A question may end the process, and its answer starts the next one. */
  suspendOnAsk: z.boolean().default(false),
  claudePermissionPolicy: z.string().optional(),
  engineSeqBase: z.number().optional(),
  /** Of a run on an API or local model. */
  modelRow: modelRowSchema.nullish(),
  askUser: z.boolean().optional(),
  credential: credentialSchema.optional(),
  /** Holds the answers to this run's questions. */
  answerPath: z.string(),
});
export type RunPayload = z.infer<typeof runPayloadSchema>;
