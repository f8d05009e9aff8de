import type { McpCredentialPayload } from "#lib/mcp/credential-payload.ts";
import { mcpCredentialPayloadSchema } from "#lib/mcp/credential-payload.ts";
import type { RenewableCredential } from "#lib/mcp/oauth/refresh.ts";
import {
  isPermanentRefreshError,
  MCP_RECONNECT,
  needsMcpTokenRefresh,
  requestMcpTokenRefresh,
} from "#lib/mcp/oauth/refresh.ts";
import { cutText } from "#shared/cut-text.ts";
import { McpRefused } from "#shared/mcp/refused.ts";
import type { KeychainFunctions } from "../../base/host-channel.ts";
import type { McpStore } from "../../storage/mcp.ts";

const NO_UNLOCK = "The keychain is not reachable from this process, so MCP credentials cannot be unlocked.";
const NO_SEAL = "The keychain is not reachable from this process, so MCP credentials cannot be saved.";
const UNREADABLE = "Could not read the stored MCP credentials. Reconnect this integration.";
const MAX_DETAIL = 500;

export type McpCredentialsOptions = {
  store: McpStore;
  /** Have main open and seal credentials; absent where no main is there to ask. */
  unlock?: KeychainFunctions["unlockMcpCredential"] | undefined;
  seal?: KeychainFunctions["sealMcpCredential"] | undefined;
  fetch: typeof fetch;
};

/** Opens the credentials of connections, each for one use, and renews what has expired. */
export class McpCredentials {
  readonly #options: McpCredentialsOptions;
  readonly #opening = new Map<string, Promise<McpCredentialPayload>>();
  readonly #renewing = new Set<Promise<unknown>>();
  #isClosed = false;
  /** Renewed credentials that could not be saved. The provider takes the stored ones no more. */
  readonly #unsaved = new Map<string, McpCredentialPayload>();

  constructor(options: McpCredentialsOptions) {
    this.#options = options;
  }

  /**
   * `name` is the server's. Uses at the same time share what one of them opens, so that no token is spent twice, and none
   * that a call is just using is renewed.
   */
  open(connectionId: string, name: string): Promise<McpCredentialPayload> {
    return this.#opening.get(connectionId) ?? this.#share(connectionId, this.#load(connectionId, name));
  }

  /** Renews a token that the server refused although it had not expired. Tells whether there is another one now. */
  async replace(connectionId: string, name: string, refused: string): Promise<boolean> {
    const current = this.#opening.get(connectionId);
    const payload = await (current ?? this.#share(connectionId, this.#load(connectionId, name, refused)));
    if (payload.kind === "remote" && payload.accessToken !== refused) return true;
    return current ? this.replace(connectionId, name, refused) : false;
  }

  #share(connectionId: string, loading: Promise<McpCredentialPayload>): Promise<McpCredentialPayload> {
    const opened = loading.finally(() => this.#opening.delete(connectionId));
    this.#opening.set(connectionId, opened);
    return opened;
  }

  /** Renews nothing more. Ends once what was renewed is saved, since the provider takes the stored tokens no more. */
  async close(): Promise<void> {
    this.#isClosed = true;
    await Promise.allSettled(this.#renewing);
    await Promise.allSettled([...this.#unsaved].map(([connectionId, payload]) => this.#save(connectionId, payload)));
  }

  isUnsaved(connectionId: string): boolean {
    return this.#unsaved.has(connectionId);
  }

  async seal(payload: McpCredentialPayload): Promise<{ ok: true; ciphertext: string } | { ok: false; reason: string }> {
    return (await this.#options.seal?.(JSON.stringify(payload))) ?? { ok: false, reason: NO_SEAL };
  }

  async #load(connectionId: string, name: string, refused?: string): Promise<McpCredentialPayload> {
    const { store, unlock } = this.#options;
    const lastError = store.connection(connectionId)?.lastError;
    if (needsReconnect(lastError)) throw new McpRefused(lastError);
    const unsaved = this.#unsaved.get(connectionId);
    if (unsaved) {
      await this.#saveOrTell(connectionId, name, unsaved);
      return this.#renewed(connectionId, name, unsaved, refused);
    }
    const answer = (await unlock?.(connectionId)) ?? { ok: false, reason: NO_UNLOCK };
    if (!answer.ok) throw new McpRefused(answer.reason);
    return this.#renewed(connectionId, name, parsePayload(answer.payload), refused);
  }

  async #renewed(
    connectionId: string,
    name: string,
    payload: McpCredentialPayload,
    refused?: string,
  ): Promise<McpCredentialPayload> {
    if (payload.kind === "local" || !needsMcpTokenRefresh(payload, refused)) return payload;
    if (this.#isClosed) throw new McpRefused("Tarnwick is closing.");
    const renewed = this.#renew(connectionId, name, payload);
    this.#renewing.add(renewed);
    return renewed.finally(() => this.#renewing.delete(renewed));
  }

  async #renew(connectionId: string, name: string, payload: RenewableCredential): Promise<McpCredentialPayload> {
    const { fetch, store } = this.#options;
    let renewed: McpCredentialPayload;
    try {
      renewed = await requestMcpTokenRefresh(payload, fetch);
    } catch (error) {
      const message = error instanceof Error ? error.message : "";
      const detail = message && ` ${cutText(message, MAX_DETAIL)}`;
      if (isPermanentRefreshError(error)) {
        this.#unsaved.delete(connectionId);
        store.markError(connectionId, MCP_RECONNECT + detail);
      }
      throw new McpRefused(`Could not refresh the OAuth token.${detail}`);
    }
    this.#unsaved.set(connectionId, renewed);
    await this.#saveOrTell(connectionId, name, renewed);
    return renewed;
  }

  /** What can't be saved now is saved before the connection's next use, or at the close. */
  async #saveOrTell(connectionId: string, name: string, payload: McpCredentialPayload): Promise<void> {
    const reason = await this.#save(connectionId, payload);
    if (!reason) return;
    this.#options.store.markError(
      connectionId,
      `Tarnwick renewed ${name}'s sign-in but could not save it: ${reason} Test tries to save it again; otherwise reconnect.`,
    );
  }

  /** Gives the reason why it could not be saved. */
  async #save(connectionId: string, payload: McpCredentialPayload): Promise<string | null> {
    const sealed = await this.seal(payload);
    if (!sealed.ok) return sealed.reason;
    if (!this.#options.store.replaceCiphertext(connectionId, sealed.ciphertext))
      return "The connection changed while it was saved.";
    this.#unsaved.delete(connectionId);
    return null;
  }
}

/** Whether only a new sign-in can mend the connection that has this stored error. */
export function needsReconnect(lastError: string | null | undefined): lastError is string {
  return lastError?.includes(MCP_RECONNECT) ?? false;
}

function parsePayload(text: string): McpCredentialPayload {
  try {
    return mcpCredentialPayloadSchema.parse(JSON.parse(text));
  } catch {
    throw new McpRefused(UNREADABLE);
  }
}
