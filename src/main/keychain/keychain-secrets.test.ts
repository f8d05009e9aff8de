/*
 * Tests sealing and unlocking on two levels. The first group calls `createKeychainSecrets`
 * directly with a fake keychain whose state each case changes. The second runs the whole path: a
 * fake controller sends a host request to a real `WorkerClient`, the handlers read the stored
 * ciphertext back through the controller API, and the reply is compared. The refusal texts are
 * compared in full, which also shows that no words of the keychain's own errors slip into them.
 */
import { describe, expect, test } from "vitest";
import type { HostRequest } from "#ipc/host-messages.ts";
import type { Keychain } from "#platform/types.ts";
import { FakeChild } from "#test/fake-child.ts";
import { createControllerApi } from "../controller-api/controller-api.ts";
import { WorkerClient } from "../controller-client/worker-client.ts";
import { serveKeychainSecrets } from "./keychain-answers.ts";
import { createKeychainSecrets } from "./keychain-secrets.ts";
import { SecretStorageRefused } from "./secret-storage-refused.ts";

const ID = "9b2f6a10-0000-4000-8000-00000000000a";
/**
 * 16 digits four times give the 64 lowercase hex digits that an installation secret must have.
 */
const HEX = "0123456789abcdef".repeat(4);

/**
 * "key" becomes the bytes of "sealed:yek". Spreading the text reverses it by code point, so a
 * character outside the basic plane is not torn apart.
 */
const encrypt = (text: string) => Buffer.from(`sealed:${[...text].reverse().join("")}`);

/** Encrypts by turning the text around, and refuses what it did not encrypt. */
const keychain: Keychain = {
  available: () => true,
  encrypt,
  decrypt(bytes) {
    const text = Buffer.from(bytes).toString();
    // Quotes the text on purpose, as a real keychain's error might. A handler that passed the
    // message on would fail the comparison with the fixed refusal.
    if (!text.startsWith("sealed:")) throw new Error(`Not encrypted here: ${text}`);
    // The prefix "sealed:" is 7 characters long.
    return [...text.slice(7)].reverse().join("");
  },
};
/**
 * The same form that the sealing methods return, so it serves both as stored input and as expected
 * output.
 */
const seal = (text: string) => encrypt(text).toString("base64");

const broken = () => {
  throw new Error("The keychain is locked.");
};

describe("sealing", () => {
  test.each([
    ["a keychain that is missing", { available: () => false }, "This computer’s keychain is not available"],
    [
      "a keychain that would store plain text",
      { backend: () => "basic_text" },
      "No system keychain (such as GNOME Keyring or KWallet) is running",
    ],
    ["a keychain that cannot be asked", { available: broken }, "The system keychain could not be checked"],
  ])("is refused by %s", async (_name, state, reason) => {
    const secrets = createKeychainSecrets({ ...keychain, ...state });
    const refusals = [
      [secrets.sealMcpCredential, "MCP credentials"],
      [secrets.sealApiCredential, "API keys"],
      [secrets.sealSandboxSecret, "secrets"],
      [secrets.sealOnePasswordToken, "the 1Password token"],
    ] as const;
    for (const [sealText, what] of refusals) {
      const refusal = `${reason}, so ${what} cannot be stored securely. Nothing was saved.`;
      // `toThrow` with an error compares its message, so the whole sentence counts. A missing
      // keychain and `sealApiCredential` must give "This computer’s keychain is not available, so
      // API keys cannot be stored securely. Nothing was saved."
      await expect(sealText("x")).rejects.toThrow(new SecretStorageRefused(refusal));
    }
    // The text is properly sealed, so only the state of the keychain can be the cause of this
    // refusal.
    await expect(secrets.decrypt(seal("x"))).rejects.toThrow("The system keychain could not unlock the secret.");
  });

  test("gives base64 that unlocks again, or the keychain's refusal without its words", async () => {
    // A backend other than "basic_text" counts as available.
    const secrets = createKeychainSecrets({ ...keychain, backend: () => "gnome_libsecret" });
    const sealed = await secrets.sealApiCredential("key-ü");
    expect(sealed).toMatch(/^[A-Za-z0-9+/]+={0,2}$/);
    // The "ü" takes two bytes in UTF-8, so this also covers the way through bytes and base64.
    expect(await secrets.decrypt(sealed)).toBe("key-ü");
    await expect(createKeychainSecrets({ ...keychain, encrypt: broken }).sealApiCredential("x")).rejects.toThrow(
      new SecretStorageRefused("The system keychain refused to encrypt. Nothing was saved."),
    );
  });
});

/**
 * The condition makes the type distribute over the union. A plain `Omit` on the union would keep
 * only the fields that all requests share.
 */
type WithoutId<Request> = Request extends HostRequest ? Omit<Request, "id"> : never;
type Asked = WithoutId<HostRequest>;

/** Has a controller ask main for a secret, and gives main's answer. The controller holds `stored`. */
async function ask(request: Asked, stored: unknown, state: Partial<Keychain> = {}) {
  const answer = Promise.withResolvers<unknown>();
  const read: unknown[] = [];
  // Plays the controller's side. Main posts two kinds of message to it: the reply to the host
  // request, which ends the test's wait, and API requests, which are noted in `read` and answered
  // with `stored`.
  class Controller extends FakeChild {
    override post(message: { id: number; request?: unknown; hostReply?: unknown }) {
      if (message.hostReply) return answer.resolve(message.hostReply);
      read.push(message.request);
      // Answers only after `post` has returned, as a separate process would.
      queueMicrotask(() => this.say({ id: message.id, reply: { ok: true, value: stored } }));
    }
  }
  const controller = new Controller();
  const client = new WorkerClient({ spawn: () => controller, log: () => {} });
  // The handlers get this keychain twice, within `secrets` and by itself for the installation
  // seal. Both must have the same overrides.
  const chain = { ...keychain, ...state };
  const secrets = createKeychainSecrets(chain);
  serveKeychainSecrets({ client, secrets, keychain: chain, api: createControllerApi(client) });
  controller.say({ ready: true });
  controller.say({ hostRequest: { id: 7, ...request } });
  // Drops the request's id, so that the cases can compare the rest alone.
  const { id: _id, ...reply } = (await answer.promise) as { id: number; reason?: string };
  return { reply, read };
}

const secret = { scope: "project", repo: ".", app: null, name: "API_KEY" } as const;
const unlockSandbox = { type: "unlockSandboxSecrets", projectId: ID, threadId: null } as const;

describe("the controller's requests", () => {
  test.each<[Asked, unknown, object]>([
    [{ type: "unlockMcpCredential", connectionId: ID }, { ciphertext: seal("{}") }, { credential: "{}" }],
    [{ type: "sealMcpCredential", payload: "{}" }, null, { ciphertext: seal("{}") }],
    [{ type: "sealInstallationSecret", name: "supabase", secret: HEX }, null, { sealed: seal(HEX) }],
    [{ type: "unlockInstallationSecret", name: "supabase" }, { sealed: seal(HEX) }, { secret: HEX }],
    [{ type: "unlockApiCredential", provider: "openai" }, { ciphertext: seal("key") }, { apiKey: "key" }],
    [{ type: "unlockOnePasswordToken", projectId: ID }, { ciphertext: seal("token") }, { token: "token" }],
    [unlockSandbox, [{ ...secret, ciphertext: seal("v") }], { secrets: [{ ...secret, value: "v" }] }],
    [unlockSandbox, [], { secrets: [] }],
  ])("$type", async (request, stored, answer) => {
    const { reply, read } = await ask(request, stored);
    expect(reply).toEqual({ ok: true, ...answer });
    // `null` marks the seal requests, which must not read anything from the controller. An unlock
    // reads exactly once, also when the stored list is empty.
    expect(read).toHaveLength(stored === null ? 0 : 1);
  });

  test("can be for one saved secret alone", async () => {
    const { read } = await ask({ ...unlockSandbox, secret }, [{ ...secret, ciphertext: seal("v") }]);
    // Shows that the choice of one secret reaches the controller's query and is not made in main
    // after unlocking everything.
    expect(read).toMatchObject([{ input: { projectId: ID, threadId: null, secret } }]);
  });

  const installation = { type: "unlockInstallationSecret", name: "supabase" } as const;
  const installationLost =
    "The keychain could not unlock this installation’s Supabase secret, so the Supabase preset does not run.";
  const secretsLost = "The keychain could not unlock the saved secrets, so the apps started without them.";
  // Each case fails at another step but ends in the fixed sentence of its request type. "!"
  // decodes to no bytes, so the fake keychain misses its prefix. The empty secret takes the good
  // one beside it down too. The 501 rows are all alike and would unlock one by one, so only their
  // number is at fault.
  test.each<[string, Asked, unknown, string]>([
    ["an installation secret of 63 digits", installation, { sealed: seal(HEX.slice(1)) }, installationLost],
    ["one in upper case", installation, { sealed: seal(HEX.toUpperCase()) }, installationLost],
    ["text that this keychain never sealed", unlockSandbox, [{ ...secret, ciphertext: "!" }], secretsLost],
    [
      "one empty secret among others",
      unlockSandbox,
      [
        { ...secret, ciphertext: seal("v") },
        { ...secret, name: "OTHER", ciphertext: seal("") },
      ],
      secretsLost,
    ],
    [
      "more secrets than an answer holds",
      unlockSandbox,
      Array(501).fill({ ...secret, ciphertext: seal("v") }),
      secretsLost,
    ],
  ])("are refused for %s", async (_name, request, stored, reason) => {
    expect((await ask(request, stored)).reply).toEqual({ ok: false, reason });
  });

  test("are refused without a keychain, before anything is read", async () => {
    // The stored empty list would give a success, so the refusal can only come from the check of
    // the keychain.
    const { reply, read } = await ask(unlockSandbox, [], { available: () => false });
    expect(reply).toEqual({
      ok: false,
      reason: "This computer’s keychain is not available, so saved secrets could not be given to the apps.",
    });
    expect(read).toEqual([]);
  });
});
