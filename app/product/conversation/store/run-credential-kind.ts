import { CLAUDE_CODE_PREFIX } from "#shared/engines/claude-code-engine-id.ts";
import { providerOfEngine } from "#shared/engines/engine-id.ts";
import type { ConversationRun } from "#shared/product/conversation.ts";

/** Whose access to its provider a run used. "passive" is none that the viewer could look after here. */
export type RunCredentialKind = { kind: "hosted" | "passive" } | { kind: "oauth"; scope: "org" | "user" };

const PASSIVE: RunCredentialKind = { kind: "passive" };

/** Null for a run whose engine no provider serves. */
export function runCredentialKind(
  run: Pick<ConversationRun, "engineId" | "credentialKind" | "credentialScope" | "author">,
  viewerId: string | null,
): RunCredentialKind | null {
  const provider = providerOfEngine(run.engineId);
  if (!provider) return null;
  const isViewers = run.author !== null && run.author.userId === viewerId;
  if (provider === "claude") {
    return run.engineId.startsWith(`${CLAUDE_CODE_PREFIX}hosted/`) && isViewers ? { kind: "hosted" } : PASSIVE;
  }
  if (run.credentialKind !== "oauth-chatgpt") return PASSIVE;
  if (run.credentialScope === "org") return { kind: "oauth", scope: "org" };
  return run.credentialScope === "user" && isViewers ? { kind: "oauth", scope: "user" } : PASSIVE;
}
