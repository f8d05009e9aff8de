import { randomUUID } from "node:crypto";
import type { ApiCredentialSummary, ApiCredentialTest } from "#ipc/ai-credentials.ts";
import type { KeyOutcome, UnlockedCredential } from "#lib/ai-models/verify-api-key.ts";
import type { Log } from "#lib/log.ts";
import type { Provider } from "#shared/engines/provider-catalog.ts";
import { API_ENGINE_PREFIX } from "#shared/engines/public-engine-id.ts";
import type { TokenUsage } from "#shared/events/run-result.ts";
import { timeLimit } from "#shared/time-limit.ts";
import type { KeychainFunctions } from "../base/host-channel.ts";
import { quietLog } from "../base/log.ts";
import type { DeviceUsage } from "../pricing/usage.ts";
import type { ApiCredentialStore } from "./api-credential-store.ts";
import { noKeySaved } from "./api-credential-store.ts";
import type { ApiKeys, UnlockedKey } from "./api-keys.ts";

const MODEL_TRIED_MAX = 300;
const MESSAGE_MAX = 2_000;
const NO_TOKENS: TokenUsage = { inputTokens: 0, outputTokens: 0, cacheRead: 0, cacheCreate: 0 };

type ApiCredentialsOptions = {
  store: ApiCredentialStore;
  /** Refuses paid work that the person's budget does not allow. */
  beforeUse(provider: Provider): void;
  /** Has main open a sealed key; absent where no main is there to ask. */
  unlock?: KeychainFunctions["unlockApiCredential"];
  tester?: (credential: UnlockedCredential) => Promise<KeyOutcome>;
  usage: Pick<DeviceUsage, "record">;
  installationId: string;
  log?: Log;
};

/** The person's API keys. A key is open only for the one use that asks for it. */
export class ApiCredentials implements ApiKeys {
  readonly #options: ApiCredentialsOptions;
  readonly #log: Log;

  constructor(options: ApiCredentialsOptions) {
    this.#options = options;
    this.#log = quietLog(options.log);
  }

  list(): ApiCredentialSummary[] {
    return this.#options.store.list();
  }

  has(provider: Provider): boolean {
    return this.#options.store.find(provider) !== null;
  }

  create(input: Parameters<ApiCredentialStore["create"]>[0]): ApiCredentialSummary {
    return this.#options.store.create(input);
  }

  remove(id: string): { deleted: true } {
    return this.#options.store.remove(id);
  }

  ciphertext(provider: Provider): { ciphertext: string } {
    return this.#options.store.ciphertext(provider);
  }

  /** The provider's key for one use. Fails when the person's budget is spent. */
  async unlock(provider: Provider): Promise<UnlockedKey> {
    const { store, beforeUse, unlock } = this.#options;
    const credential = store.find(provider);
    if (!credential) return { ok: false, reason: noKeySaved(provider) };
    beforeUse(provider);
    if (!unlock)
      return {
        ok: false,
        reason: "The keychain is not reachable from this process, so API keys cannot be unlocked.",
      };
    const key = await unlock(provider);
    // Keys are often pasted with a blank or a line break around them, which no provider takes for a part of the key.
    return key.ok ? { ok: true, provider, apiKey: key.apiKey.trim(), baseUrl: credential.baseUrl } : key;
  }

  /** Tries a key with one small request, which its provider may bill. */
  async test(id: string): Promise<ApiCredentialTest> {
    const { provider } = this.#options.store.get(id);
    const key = await this.unlock(provider);
    if (!key.ok) return { ok: false, modelTried: "(none)", message: key.reason };
    const { tester = verify } = this.#options;
    const outcome = await tester({ provider, value: key.apiKey, baseUrl: key.baseUrl ?? undefined });
    if (outcome.kind !== "skipped") this.#record(provider, outcome);
    const { ok, modelTried, message } = outcome.result;
    return {
      ok,
      modelTried: modelTried.slice(0, MODEL_TRIED_MAX),
      ...(message !== undefined && { message: message.slice(0, MESSAGE_MAX) }),
    };
  }

  #record(provider: Provider, { modelId = "", usage, elapsedMs }: KeyOutcome): void {
    const { installationId } = this.#options;
    try {
      this.#options.usage.record(randomUUID(), "credential_test", {
        engineId: `${API_ENGINE_PREFIX}${provider}/${modelId}`,
        provider,
        model: modelId,
        credentialKind: "api-key",
        status: "complete",
        tokens: usage ?? NO_TOKENS,
        // Counts where the model has no price: an unknown cost of a few tokens would hold up all paid work.
        providerCost: 0,
        elapsedMs,
        installationId,
      });
    } catch (error) {
      this.#log("Could not record what testing an API key used.", error);
    }
  }
}

/** The model clients are large, and most people never test a key. */
async function verify(credential: UnlockedCredential): Promise<KeyOutcome> {
  const { CREDENTIAL_VERIFY_TIMEOUT_MS, verifyApiKey } = await import("#lib/ai-models/verify-api-key.ts");
  return verifyApiKey(credential, timeLimit(CREDENTIAL_VERIFY_TIMEOUT_MS));
}
