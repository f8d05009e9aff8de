/*
 * Sends keychain requests and notifications to main over one message port and turns the replies
 * into results. `ask` numbers a request, puts it in a map of waiting ones and posts it; `handle`
 * matches a reply to it by that number. A reply, a time-out, a failed post and a close all end in
 * `settle`, which takes the request off the map and resolves it. Callers therefore read a refusal
 * instead of catching an error. Notifications have no number and get no answer.
 */
import type {
  HostRequest,
  HostRequestType,
  HostResult,
  InstallationSecretName,
  OsNotification,
} from "#ipc/host-messages.ts";
import { HOST_REQUEST_TIMEOUT_MS, hostMessageId, hostReplyMessage, isHostReplyShape } from "#ipc/host-messages.ts";
import type { SavedSecret } from "#ipc/sandbox-secret-fields.ts";
import type { ParentChannel } from "#platform/types.ts";
import type { Provider } from "#shared/engines/provider-catalog.ts";
import { TimeLimit } from "#shared/time-limit.ts";

export const MCP_UNLOCK_REFUSED =
  "The keychain could not unlock this MCP connection’s credentials. Reconnect it in Settings → MCP.";
export const MCP_SEAL_REFUSED = "The keychain could not encrypt the MCP credentials, so nothing was saved.";
export const SECRET_SEAL_REFUSED =
  "The keychain could not encrypt this installation’s Supabase secret, so the Supabase preset does not run.";
export const SECRET_UNLOCK_REFUSED =
  "The keychain could not unlock this installation’s Supabase secret, so the Supabase preset does not run.";
export const API_KEY_UNLOCK_REFUSED =
  "The keychain could not unlock this API key. Delete it and add it again in Settings → AI.";
export const SANDBOX_SECRETS_UNLOCK_REFUSED =
  "The keychain could not unlock the saved secrets, so the apps started without them.";
export const ONEPASSWORD_UNLOCK_REFUSED =
  "The keychain could not unlock the 1Password token. Save it again in Settings → Projects.";

/** What a caller reads when main gives no answer of its own. */
export const HOST_REFUSALS: Record<HostRequestType, string> = {
  unlockMcpCredential: MCP_UNLOCK_REFUSED,
  sealMcpCredential: MCP_SEAL_REFUSED,
  sealInstallationSecret: SECRET_SEAL_REFUSED,
  unlockInstallationSecret: SECRET_UNLOCK_REFUSED,
  unlockApiCredential: API_KEY_UNLOCK_REFUSED,
  unlockSandboxSecrets: SANDBOX_SECRETS_UNLOCK_REFUSED,
  unlockOnePasswordToken: ONEPASSWORD_UNLOCK_REFUSED,
};

/** Replies name no type, so the field that a success carries shows whether it answers what was asked. */
export const HOST_REPLY_FIELD: Record<HostRequestType, string> = {
  unlockMcpCredential: "credential",
  sealMcpCredential: "ciphertext",
  sealInstallationSecret: "sealed",
  unlockInstallationSecret: "secret",
  unlockApiCredential: "apiKey",
  unlockSandboxSecrets: "secrets",
  unlockOnePasswordToken: "token",
};

type Refused = { ok: false; reason: string };
/**
 * What a caller gives for one kind of request; `ask` adds the id and type itself. For
 * `unlockMcpCredential` this leaves `{ connectionId }`.
 */
type Fields<Type extends HostRequestType> = Omit<Extract<HostRequest, { type: Type }>, "id" | "type">;
/**
 * The type is kept because it picks both the field that a success must carry and the sentence of a
 * refusal.
 */
type Pending = { type: HostRequestType; limit: TimeLimit; resolve(result: HostResult): void };

/** The keychain as the stores know it. No function ever fails: a refusal carries the sentence for the person. */
export type KeychainFunctions = {
  unlockMcpCredential(connectionId: string): Promise<{ ok: true; payload: string } | Refused>;
  sealMcpCredential(payload: string): Promise<HostResult<"sealMcpCredential">>;
  sealInstallationSecret(name: InstallationSecretName, secret: string): Promise<HostResult<"sealInstallationSecret">>;
  unlockInstallationSecret(name: InstallationSecretName): Promise<HostResult<"unlockInstallationSecret">>;
  unlockApiCredential(provider: Provider): Promise<HostResult<"unlockApiCredential">>;
  /** All that are saved, or only the one. They are refused together when any can't be unlocked. */
  unlockSandboxSecrets(
    projectId: string,
    threadId: string | null,
    secret?: SavedSecret,
  ): Promise<HostResult<"unlockSandboxSecrets">>;
  unlockOnePasswordToken(projectId: string): Promise<HostResult<"unlockOnePasswordToken">>;
};

export type HostChannel = KeychainFunctions & {
  /** Asks main to show a notification of the operating system. */
  showNotification(notification: OsNotification): void;
  /** Takes a message when it is a host reply, and tells whether it was one. */
  handle(message: unknown): boolean;
  /** Refuses what waits and all that comes after. */
  close(): void;
};

/** The controller's road to main for keychain work and notifications. */
export function createHostChannel(
  port: Pick<ParentChannel, "post">,
  timeoutMs: number = HOST_REQUEST_TIMEOUT_MS,
): HostChannel {
  // Holds just the requests without a result yet. Requests enter in `ask` and leave in `settle`.
  const pending = new Map<number, Pending>();
  // Counts up for all kinds together and is not reset, so a late reply can't hit a newer request.
  let nextId = 0;
  let closed = false;

  const refused = (type: HostRequestType): Refused => ({ ok: false, reason: HOST_REFUSALS[type] });

  // Ends a request with a result, or with null when there is no usable one. The first call wins: a
  // reply after the time-out finds no entry and changes nothing.
  function settle(id: number, result: HostResult | null): void {
    const request = pending.get(id);
    if (!request) return;
    pending.delete(id);
    request.limit.stop();
    // A refusal from main keeps its own reason. A success must have the right field: `{ ok: true,
    // token: "t" }` for `unlockApiCredential` has no `apiKey`, so the caller gets
    // `API_KEY_UNLOCK_REFUSED`.
    const answers = result !== null && (!result.ok || HOST_REPLY_FIELD[request.type] in result);
    request.resolve(answers ? result : refused(request.type));
  }

  function ask<Type extends HostRequestType>(type: Type, fields: Fields<Type>): Promise<HostResult<Type>> {
    const answer = new Promise<HostResult>((resolve) => {
      // After a close no id is used, no time limit starts and nothing is posted.
      if (closed) return resolve(refused(type));
      const id = nextId++;
      const limit = new TimeLimit(timeoutMs, () => settle(id, null)).unref();
      // Must come before the post: if that throws, `settle` needs the entry to refuse the request
      // at once.
      pending.set(id, { type, limit, resolve });
      try {
        port.post({ hostRequest: { id, type, ...fields } });
      } catch {
        settle(id, null);
      }
    });
    // The map mixes all kinds, so the compiler can't link an id to its type. The field check in
    // `settle` is what backs this cast.
    return answer as Promise<HostResult<Type>>;
  }

  return {
    async unlockMcpCredential(connectionId) {
      const result = await ask("unlockMcpCredential", { connectionId });
      return result.ok ? { ok: true, payload: result.credential } : result;
    },
    sealMcpCredential: (payload) => ask("sealMcpCredential", { payload }),
    sealInstallationSecret: (name, secret) => ask("sealInstallationSecret", { name, secret }),
    unlockInstallationSecret: (name) => ask("unlockInstallationSecret", { name }),
    unlockApiCredential: (provider) => ask("unlockApiCredential", { provider }),
    // Without a secret the key is left out of the message altogether, not sent as undefined.
    unlockSandboxSecrets: (projectId, threadId, secret) =>
      ask("unlockSandboxSecrets", { projectId, threadId, ...(secret && { secret }) }),
    unlockOnePasswordToken: (projectId) => ask("unlockOnePasswordToken", { projectId }),

    showNotification(notification) {
      if (closed) return;
      try {
        port.post({ hostEvent: notification });
      } catch {
        // The inbox holds the same notification.
      }
    },

    handle(message) {
      // Anything else is left for the caller to deal with.
      if (!isHostReplyShape(message)) return false;
      const reply = hostReplyMessage.safeParse(message).data?.hostReply;
      if (reply) {
        const { id, ...result } = reply;
        settle(id, result);
      } else {
        // The reply is malformed, but if its id can be read, the caller is refused now and need
        // not wait for the time-out.
        const id = hostMessageId(message, "hostReply");
        // Compared with null because 0 is the id of the first request.
        if (id !== null) settle(id, null);
      }
      return true;
    },

    close() {
      // Set before the loop, so that no new request can join those being refused.
      closed = true;
      // A Map allows removal while its keys are walked, and goes in the order of asking. A second
      // close finds nothing left.
      for (const id of pending.keys()) settle(id, null);
    },
  };
}
