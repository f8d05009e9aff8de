/*
 * Connects the controller's requests about secrets to the keychain. `serveKeychainSecrets`
 * registers the handlers on the worker client. An unlock handler uses the identifiers in the
 * request to fetch the sealed text through the controller API, decrypts it and returns it in the
 * field that the request type expects. The seal handlers take the plaintext from the request and
 * fetch nothing. Apart from the MCP seal, the handlers are built with `answering`, which checks
 * the keychain first and replaces a thrown error with a fixed sentence, so a handler's body may
 * simply throw.
 */
import type { HostRequest, HostRequestType, HostResult } from "#ipc/host-messages.ts";
import type { Keychain } from "#platform/types.ts";
import type { ControllerApi } from "../controller-api/controller-api.ts";
import type { HostHandler } from "../controller-client/host-answers.ts";
import type { WorkerClient } from "../controller-client/worker-client.ts";
import type { KeychainSecrets } from "./keychain-secrets.ts";
import { ENCRYPTION_REFUSED, SecretStorageRefused } from "./secret-storage-refused.ts";

// The controller keeps sealed secrets only. It asks for a plaintext when it needs one, and main reads the sealed text
// back from it. Answers never throw: a refusal tells the person what goes on without the secret.

const INSTALLATION_SECRET = {
  unavailable:
    "This computer’s keychain is not available, so this installation’s Supabase secret cannot be kept securely and the Supabase preset does not run.",
  sealFailed:
    "The system keychain refused to encrypt this installation’s Supabase secret, so the Supabase preset does not run.",
  unlockFailed:
    "The keychain could not unlock this installation’s Supabase secret, so the Supabase preset does not run.",
};

/** Has main answer the controller's requests to seal and to unlock secrets. */
export function serveKeychainSecrets(options: {
  client: WorkerClient;
  secrets: KeychainSecrets;
  keychain: Keychain;
  api: ControllerApi;
}): void {
  const { client, secrets, keychain, api } = options;
  client.serveMcpCredentials(createMcpCredentialUnlock(secrets, api));
  client.serveMcpSeal(createMcpCredentialSeal(secrets));
  client.serveInstallationSecrets(
    createInstallationSecretSeal(secrets, keychain),
    createInstallationSecretUnlock(secrets, api),
  );
  client.serveApiCredentials(createApiCredentialUnlock(secrets, api));
  client.serveSandboxSecrets(createSandboxSecretUnlock(secrets, api));
  client.serveOnePasswordToken(createOnePasswordTokenUnlock(secrets, api));
}

function createMcpCredentialUnlock(
  secrets: KeychainSecrets,
  api: Pick<ControllerApi, "getMcpCredentialCiphertext">,
): HostHandler<"unlockMcpCredential"> {
  return answering(secrets, {
    unavailable:
      "This computer’s keychain is not available, so this MCP connection’s credentials could not be unlocked.",
    failed: "The keychain could not unlock this MCP connection’s credentials. Reconnect it in Settings → MCP.",
    async answer({ connectionId }) {
      const { ciphertext } = await api.getMcpCredentialCiphertext({ id: connectionId });
      // An empty plaintext throws in `unlocked`, so it ends as the `failed` refusal and not as an
      // empty credential.
      return { ok: true, credential: await unlocked(secrets, ciphertext) };
    },
  });
}

function createMcpCredentialSeal(secrets: KeychainSecrets): HostHandler<"sealMcpCredential"> {
  // Does without `answering`, because `sealMcpCredential` checks the keychain itself and its
  // refusals differ: no keychain, a failed encryption, or credentials that are too long.
  // `answering` would flatten them into one sentence.
  return async ({ payload }) => {
    try {
      return { ok: true, ciphertext: await secrets.sealMcpCredential(payload) };
    } catch (error) {
      // Only the text of a `SecretStorageRefused` is passed on, since it is written for the
      // person. The message of another error is dropped, as it could quote the payload.
      return refusal(error instanceof SecretStorageRefused ? error.message : ENCRYPTION_REFUSED);
    }
  };
}

function createInstallationSecretSeal(
  secrets: KeychainSecrets,
  keychain: Keychain,
): HostHandler<"sealInstallationSecret"> {
  return answering(secrets, {
    unavailable: INSTALLATION_SECRET.unavailable,
    failed: INSTALLATION_SECRET.sealFailed,
    async answer({ secret }) {
      // Encrypts with the keychain directly, since `KeychainSecrets` has no method that seals this
      // kind. `answering` has already checked the state. The result must be base64, because the
      // unlock hands it to `secrets.decrypt`, which decodes base64.
      return { ok: true, sealed: Buffer.from(await keychain.encrypt(secret)).toString("base64") };
    },
  });
}

function createInstallationSecretUnlock(
  secrets: KeychainSecrets,
  api: Pick<ControllerApi, "getInstallationSecretCiphertext">,
): HostHandler<"unlockInstallationSecret"> {
  return answering(secrets, {
    unavailable: INSTALLATION_SECRET.unavailable,
    failed: INSTALLATION_SECRET.unlockFailed,
    async answer({ name }) {
      const { sealed } = await api.getInstallationSecretCiphertext({ name });
      const secret = await secrets.decrypt(sealed);
      // Text that decrypts well can still be the wrong thing. Exactly 64 lowercase hex digits
      // pass; 63 digits, upper case or empty text throw and become `unlockFailed`. That is why
      // `unlocked` with its check for empty text is not needed here.
      if (!/^[0-9a-f]{64}$/.test(secret)) throw new Error("This is no installation secret.");
      return { ok: true, secret };
    },
  });
}

function createApiCredentialUnlock(
  secrets: KeychainSecrets,
  api: Pick<ControllerApi, "getApiCredentialCiphertext">,
): HostHandler<"unlockApiCredential"> {
  return answering(secrets, {
    unavailable: "This computer’s keychain is not available, so this API key could not be unlocked.",
    failed: "The keychain could not unlock this API key. Delete it and add it again in Settings → AI.",
    async answer({ provider }) {
      const { ciphertext } = await api.getApiCredentialCiphertext({ provider });
      return { ok: true, apiKey: await unlocked(secrets, ciphertext) };
    },
  });
}

function createSandboxSecretUnlock(
  secrets: KeychainSecrets,
  api: Pick<ControllerApi, "getSandboxSecretCiphertexts">,
): HostHandler<"unlockSandboxSecrets"> {
  return answering(secrets, {
    unavailable: "This computer’s keychain is not available, so saved secrets could not be given to the apps.",
    failed: "The keychain could not unlock the saved secrets, so the apps started without them.",
    async answer({ projectId, threadId, secret }) {
      // `secret` is handed on as it came, so that the controller can narrow the rows to a single
      // one.
      const rows = await api.getSandboxSecretCiphertexts({ projectId, threadId, secret });
      // Takes the ciphertext out of each row. What remains says where the secret belongs and goes
      // back beside the plaintext.
      const opened = rows.map(async ({ ciphertext, ...place }) => ({
        ...place,
        value: await unlocked(secrets, ciphertext),
      }));
      // One row that fails rejects the whole answer, so a partial list is never returned. No rows
      // at all is a success with an empty list.
      return { ok: true, secrets: await Promise.all(opened) };
    },
  });
}

function createOnePasswordTokenUnlock(
  secrets: KeychainSecrets,
  api: Pick<ControllerApi, "getOnePasswordTokenCiphertext">,
): HostHandler<"unlockOnePasswordToken"> {
  return answering(secrets, {
    unavailable: "This computer’s keychain is not available, so the 1Password token could not be unlocked.",
    failed: "The keychain could not unlock the 1Password token. Save it again in Settings → Projects.",
    async answer({ projectId }) {
      const { ciphertext } = await api.getOnePasswordTokenCiphertext({ projectId });
      return { ok: true, token: await unlocked(secrets, ciphertext) };
    },
  });
}

function answering<Type extends HostRequestType>(
  secrets: KeychainSecrets,
  options: { unavailable: string; failed: string; answer: HostHandler<Type> },
): HostHandler<Type> {
  return async (request: Extract<HostRequest, { type: Type }>) => {
    // Asked on each request and before `answer` runs, so nothing is read from the controller
    // without a usable keychain. The states "basic-text" and "error" get the same sentence as
    // "unavailable". Standing outside the `try` is fine because `keychain()` reports a failed
    // check as "error" and does not reject.
    if ((await secrets.keychain()) !== "available") return refusal(options.unavailable) as HostResult<Type>;
    try {
      // The `await` matters: without it a rejected answer would leave this function past the
      // `catch`.
      return await options.answer(request);
    } catch {
      // Its error may quote a secret; the refusal says what the person needs.
      return refusal(options.failed) as HostResult<Type>;
    }
  };
}

async function unlocked(secrets: KeychainSecrets, sealed: string): Promise<string> {
  const text = await secrets.decrypt(sealed);
  if (text === "") throw new Error("The secret is empty.");
  return text;
}

function refusal(reason: string): { ok: false; reason: string } {
  return { ok: false, reason };
}
