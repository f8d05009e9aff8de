import type { HostRequest, HostRequestType, HostResult } from "#ipc/host-messages.ts";
import { hostMessageId, hostRequestMessage, hostResults } from "#ipc/host-messages.ts";

/** Main's answer to one type of keychain request of the controller. */
export type HostHandler<Type extends HostRequestType> = (
  request: Extract<HostRequest, { type: Type }>,
) => HostResult<Type> | Promise<HostResult<Type>>;

const SECRET_UNAVAILABLE =
  "Tarnwick could not reach the keychain for this installation’s Supabase secret, so the Supabase preset does not run.";
const UNREADABLE = "The keychain request could not be read.";

/** The refusal of a request that has no handler, or whose handler failed. */
const UNAVAILABLE: Record<HostRequestType, string> = {
  unlockMcpCredential: "Tarnwick could not unlock this MCP connection’s credentials.",
  sealMcpCredential: "Tarnwick could not encrypt the MCP credentials, so nothing was saved.",
  sealInstallationSecret: SECRET_UNAVAILABLE,
  unlockInstallationSecret: SECRET_UNAVAILABLE,
  unlockApiCredential: "Tarnwick could not unlock this API key.",
  unlockSandboxSecrets: "Tarnwick could not unlock the saved secrets, so the apps started without them.",
  unlockOnePasswordToken: "Tarnwick could not unlock the 1Password token.",
};

/** Answers the controller's keychain requests. Answers hold plaintext: they are never logged, nor put into an error. */
export class HostAnswers {
  readonly #handlers: { [Type in HostRequestType]?: HostHandler<Type> } = {};

  serve<Type extends HostRequestType>(type: Type, handler: HostHandler<Type>): void {
    Object.assign(this.#handlers, { [type]: handler });
  }

  /** The message that answers a host request, or null when its sender could not tell what it answers. */
  async answer(message: unknown): Promise<{ hostReply: { id: number } & HostResult } | null> {
    const parsed = hostRequestMessage.safeParse(message);
    if (parsed.success) {
      const { hostRequest } = parsed.data;
      return { hostReply: { id: hostRequest.id, ...(await this.#resultOf(hostRequest)) } };
    }
    const id = hostMessageId(message, "hostRequest");
    return id === null ? null : { hostReply: { id, ok: false, reason: UNREADABLE } };
  }

  async #resultOf(request: HostRequest): Promise<HostResult> {
    const refused: HostResult = { ok: false, reason: UNAVAILABLE[request.type] };
    const handler = this.#handlers[request.type] as ((request: HostRequest) => unknown) | undefined;
    try {
      const result = hostResults[request.type].safeParse(await handler?.(request));
      return result.success ? result.data : refused;
    } catch {
      // Its error may quote a secret; the refusal says what the person needs.
      return refused;
    }
  }
}
