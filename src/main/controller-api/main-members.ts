/*
 * Builds the calls that main makes on the controller on its own account, beside those forwarded
 * for windows. Nearly all go through `ask`, which takes an operation, its input and a schema for
 * the answer; the parsed answer is either returned as it is or first reduced to what main needs.
 * Opening a stream also uses the worker directly, because a port has to travel with the message.
 * Where a request involves a secret, its input carries sealed text, so sealing comes before the
 * call and opening after it.
 */
import { homedir } from "node:os";
import { z } from "zod";
import { apiCredentialSummarySchema } from "#ipc/ai-credentials.ts";
import { UnavailableOperation } from "#ipc/envelope.ts";
import { HOST_MAX_SANDBOX_SECRETS, type InstallationSecretName } from "#ipc/host-messages.ts";
import { mcpConnectResultSchema } from "#ipc/mcp.ts";
import { onePasswordSettingsSchema } from "#ipc/onepassword.ts";
import { type CheckedRequest, type OperationRequest, operations } from "#ipc/operations.ts";
import { type ChosenProject, folderPreflightRawSchema } from "#ipc/projects.ts";
import { type SavedSecret, savedSecretSchema } from "#ipc/sandbox-secret-fields.ts";
import { localSkillImportSchema } from "#ipc/skills.ts";
import { storageUsageSchema } from "#ipc/storage.ts";
import type { StreamOpenMessage, StreamSpec } from "#ipc/streams.ts";
import type { Port } from "#platform/types.ts";
import type { Provider } from "#shared/engines/provider-catalog.ts";
import { uuidSchema } from "#shared/ids.ts";
import type { NarrationVoice } from "#shared/product/narration.ts";
import type { WorkerClient } from "../controller-client/worker-client.ts";
import type { ArtifactAnswer, ArtifactRequest, ArtifactWriteRequest } from "../protocol/artifacts.ts";
import type { FolderIdentity } from "../side-windows/folder-selections.ts";
import type { AskController } from "./ask-controller.ts";
import {
  toProject,
  toProjectDetails,
  type WorkerProject,
  workerProject,
  workerProjectDetails,
} from "./project-records.ts";

/** A request of a window in which the sealed text has taken the secret's place. */
type Sealed<Request, Secret extends keyof Request> = Omit<Request, Secret> & { ciphertext: string };

/**
 * What stays readable beside the sealed text: whether there is a token, and the names of the
 * headers, but no values.
 */
type RemoteMcpFacts = { hasToken: boolean; headerNames: string[] };
export type McpConnectionInput = {
  typeId: string;
  authMethod: "manual_env" | "manual_bearer";
  ciphertext: string;
  facts: RemoteMcpFacts & { kind: "local" | "remote"; envNames: string[] };
};
/**
 * `kind` decides which fields are required: a local server needs its command and the names of its
 * variables, a remote one its URL and the facts about its token and headers.
 */
export type CustomMcpInput = { name: string; description?: string; ciphertext: string } & (
  | { kind: "local"; command: string[]; envNames: string[] }
  | { kind: "remote"; mcpServerUrl: string; facts: RemoteMcpFacts }
);
/**
 * Either a known type by its id or a server described on the spot; the two forms are told apart by
 * the `custom` key.
 */
export type McpSignIn =
  { typeId: string; instanceUrl?: string } | { custom: { name: string; description?: string; mcpServerUrl: string } };

/** Of an answer that says nothing more than that the work is done. */
const nothing = { parse: () => {} };
/**
 * Shared by the three lookups that answer with one sealed text.
 */
const ciphertext = z.object({ ciphertext: z.string() });
/**
 * Each secret comes with a sealed text of its own. A list longer than the limit fails as a whole
 * instead of being cut.
 */
const sealedSandboxSecrets = z
  .array(savedSecretSchema.extend({ ciphertext: z.string() }))
  .max(HOST_MAX_SANDBOX_SECRETS);
/**
 * Strict, so an unknown key fails the parse. The `flowId` is what a caller hands to
 * `awaitMcpOAuth` or to the cancelling call.
 */
const mcpFlow = z.strictObject({ flowId: uuidSchema, url: z.url().max(8_000), stranger: z.string().nullable() });
/**
 * A status outside 200 to 599 is refused, so an informational one such as 101 does not get
 * through. The body may be text or bytes.
 */
const artifactAnswer: z.ZodType<ArtifactAnswer> = z.strictObject({
  status: z.int().min(200).max(599),
  headers: z.record(z.string(), z.string()),
  body: z.union([z.string(), z.instanceof(Uint8Array<ArrayBuffer>)]),
});
/**
 * The file arrives as base64 text. `data` is taken out of the result and replaced by the decoded
 * `bytes`, so the content is not kept twice.
 */
const forumFile = z
  .strictObject({ filename: z.string(), mediaType: z.string(), data: z.string() })
  .transform(({ data, ...file }) => ({ ...file, bytes: Buffer.from(data, "base64") }));

/** What main asks of the controller for itself, and for the windows' operations that it answers. */
export function createMainMembers(ask: AskController, worker: Pick<WorkerClient, "send" | "close">) {
  return {
    // Asks first whether streams can be had. If not, the error comes before the port is handed
    // over, so the caller still holds the port and has to deal with it.
    async openStream(streamId: string, spec: StreamSpec, port: Port): Promise<void> {
      const { available } = await ask("streamsAvailable", {}, z.object({ available: z.boolean() }));
      if (!available) {
        throw new UnavailableOperation("Live streams are not available in this build of Tarnwick yet.");
      }
      // The port goes beside the message, in the second argument, while `streamId` within the
      // message says which stream it belongs to.
      worker.send({ stream: { streamId, spec } } satisfies StreamOpenMessage, [port]);
    },
    /** Never fails. */
    close: () => worker.close(),
    // `nothing` accepts whatever comes and yields undefined, so the answer's content is ignored,
    // but a failure of `ask` itself still rejects.
    setCloseMode: (mode: "quit" | "update") => ask("setCloseMode", { mode }, nothing),
    maintenanceShutdown: () => ask("maintenanceShutdown", {}, nothing),
    storageUsage: () => ask("storageUsage", {}, storageUsageSchema),

    /** The stored value, or nothing when there is none. */
    async getSetting(key: string): Promise<unknown> {
      // `found` keeps a stored null apart from no value: `{ found: true, value: null }` gives
      // null, and `{ found: false }` gives undefined.
      const setting = await ask("getSetting", { key }, z.object({ found: z.boolean(), value: z.unknown().optional() }));
      return setting.found ? setting.value : undefined;
    },
    setSetting: (key: string, value: unknown) => ask("setSetting", { key, value }, nothing),

    serveArtifact: (request: ArtifactRequest) => ask("serveArtifact", request, artifactAnswer),
    serveArtifactWrite: (request: ArtifactWriteRequest) => ask("serveArtifactWrite", request, artifactAnswer),
    /** A WAV file. */
    voiceSample: (voice: NarrationVoice) => ask("voiceSample", { voice }, z.instanceof(Uint8Array<ArrayBuffer>)),
    // `nullable()` wraps the whole schema with its transform, so an answer of null is returned as
    // null and no decoding is tried.
    forumAttachmentFile: (id: string) => ask("forumAttachment", { id, metadataOnly: false }, forumFile.nullable()),

    async projectDetails() {
      const details = await ask("projectDetails", {}, z.array(workerProjectDetails));
      return details.map((project) => toProjectDetails(project, homedir()));
    },
    // Without choices just the path is sent. The reply then shows the `includeUntracked` that the
    // returned record holds, which need not be one that the caller named.
    grantFolder: async (path: string, choices: { includeUntracked?: boolean; name?: string | undefined } = {}) =>
      toChosenProject(await ask("grantFolder", { path, ...choices }, workerProject)),
    // `expected` is not compared here; it goes to the controller together with the path.
    reconnectProject: async (projectId: string, path: string, expected: FolderIdentity) =>
      toProject(await ask("reconnectProject", { projectId, path, expected }, workerProject)),
    inspectFolder: (path: string) => ask("inspectFolder", { path }, folderPreflightRawSchema),
    /** Fails for a folder that the project may not use, or not any more. */
    assertProjectGrant: ({ projectId }: { projectId: string }) =>
      ask("assertProjectGrant", { projectId }, z.object({ path: z.string() })),
    // Project and thread come in one answer, so the caller gets both or an error.
    async createProjectFromTemplate(input: { templateId: string; parentPath: string }) {
      const made = z.object({ project: workerProject, thread: z.object({ id: uuidSchema }) });
      const { project, thread } = await ask("createProjectFromTemplate", input, made);
      return { project: toProject(project), threadId: thread.id };
    },
    importSkill: (path: string) => ask("importSkill", { path }, localSkillImportSchema),

    connectMcp: (input: McpConnectionInput) => ask("connectMcp", input, mcpConnectResultSchema),
    createCustomMcp: (input: CustomMcpInput) => ask("createCustomMcp", input, mcpConnectResultSchema),
    // The first of two steps: the caller gets the URL and the flow's id at once, and learns the
    // outcome by passing that id to `awaitMcpOAuth`.
    startMcpOAuth: (input: McpSignIn) => ask("startMcpOAuth", input, mcpFlow),
    cancelMcpOAuth: (input: OperationRequest<"mcp.cancelAuthorize">) =>
      ask("cancelMcpOAuth", input, operations["mcp.cancelAuthorize"].reply),
    /** Waits until the person has signed in, and the connection is stored and tested. */
    awaitMcpOAuth: (input: { flowId: string }) => ask("awaitMcpOAuth", input, mcpConnectResultSchema),

    // The type has `ciphertext` where the window's request has `value`, so the caller must seal
    // the value first.
    createApiCredential: (input: Sealed<CheckedRequest<"aiCredentials.create">, "value">) =>
      ask("createApiCredential", input, apiCredentialSummarySchema),
    saveSandboxSecret: (input: Sealed<CheckedRequest<"sandboxSecrets.save">, "value">) =>
      ask("saveSandboxSecret", input, operations["sandboxSecrets.save"].reply),
    saveRunSandboxSecret: (input: Sealed<CheckedRequest<"runs.saveSandboxSecret">, "value">) =>
      ask("saveRunSandboxSecret", input, operations["runs.saveSandboxSecret"].reply),
    /** Null clears a field, and an absent one stays as it is. */
    updateOnePasswordSettings: (input: {
      projectId: string;
      ciphertext?: string | null;
      vaultId?: string | null | undefined;
    }) => ask("updateOnePasswordSettings", input, onePasswordSettingsSchema),

    getMcpCredentialCiphertext: (input: { id: string }) => ask("getMcpCredentialCiphertext", input, ciphertext),
    getApiCredentialCiphertext: (input: { provider: Provider }) => ask("getApiCredentialCiphertext", input, ciphertext),
    getOnePasswordTokenCiphertext: (input: { projectId: string }) =>
      ask("getOnePasswordTokenCiphertext", input, ciphertext),
    // Answers with a list even when a single `secret` is asked for.
    getSandboxSecretCiphertexts: (input: {
      projectId: string;
      threadId: string | null;
      secret?: SavedSecret | undefined;
    }) => ask("getSandboxSecretCiphertexts", input, sealedSandboxSecrets),
    // This answer names its text `sealed`, hence a schema of its own instead of `ciphertext`.
    getInstallationSecretCiphertext: (input: { name: InstallationSecretName }) =>
      ask("getInstallationSecretCiphertext", input, z.object({ sealed: z.string() })),
  };
}

/**
 * Adds the one field of the grant that `toProject` leaves out and this reply needs.
 */
function toChosenProject(project: WorkerProject): ChosenProject {
  return { ...toProject(project), includeUntracked: project.grant.includeUntracked };
}
