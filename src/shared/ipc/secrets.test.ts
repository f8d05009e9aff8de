/*
 * Checks how secrets pass through the contracts in two stages. The operations take a plaintext
 * value and refuse a sealed one, while the controller's inputs take only the sealed text and
 * refuse plaintext. Further cases cover addresses, names, repositories, lengths and the wording of
 * problems.
 */
import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { aiCredentials, createApiCredentialInput } from "./ai-credentials.ts";
import { onePassword, updateOnePasswordInput } from "./onepassword.ts";
import {
  sandboxSecrets,
  saveRunSandboxSecretInput,
  saveSandboxSecretInput,
  secretValueProblem,
} from "./sandbox-secrets.ts";

const id = "11111111-2222-3333-4444-555555555555";
const accepted = expect.any(Object);
const credential = { engine: "api", provider: "openai", label: "Mine", value: "sk-1" };

// The long address is padded to 2,001 characters in total, so its length is what refuses it.
test.each([
  ["a name and the key", {}, accepted],
  ["an address", { baseUrl: "http://localhost:8080/v1" }, accepted],
  ["an address without a scheme", { baseUrl: "example.com/v1" }, refused],
  ["an address of 2,001 characters", { baseUrl: "https://example.com/".padEnd(2_001, "x") }, refused],
  ["an unknown provider", { provider: "mine" }, refused],
  ["a sealed key", { ciphertext: "c2s=" }, refused],
  ["no key", { value: "" }, refused],
])("an API key is stored with %s", (_case, change, expected) => {
  expect(received(aiCredentials["aiCredentials.create"], { ...credential, ...change })).toEqual(expected);
});

// The strict comparison tells an absent key from one that holds undefined, and null has to arrive
// as null.
test.each([[{ vaultId: "v" }], [{ serviceAccountToken: null }]])(
  "the 1Password settings take %j, and what is left out stays out",
  (change) => {
    const request = received(onePassword["projects.onePassword.update"], { projectId: id, ...change });
    expect(request).toStrictEqual({ projectId: id, ...change });
  },
);

const secret = { threadId: id, app: "web", name: "API_KEY", value: "s", scope: "project" };

// A bad name comes back with the words of the name check, where other faults give the plain
// refusal. A null app is refused here, though removal takes it.
test.each([
  ["the repository at the root", { repo: "." }, accepted],
  ["a repository", { repo: "my-app_2.0" }, accepted],
  ["the folder above", { repo: ".." }, refused],
  ["a folder below a repository", { repo: "a/b" }, refused],
  ["16,384 characters", { value: "x".repeat(16_384) }, accepted],
  ["16,385 characters", { value: "x".repeat(16_385) }, refused],
  ["a sealed value", { ciphertext: "c2s=" }, refused],
  ["every app", { app: null }, refused],
  ["PATH", { name: "PATH" }, "PATH is set by the sandbox and can't be a secret."],
  [
    "a variable that pages see",
    { name: "NEXT_PUBLIC_KEY" },
    "NEXT_PUBLIC_KEY starts with NEXT_PUBLIC_, which is exposed to the browser. Secrets must be server-side variables.",
  ],
])("a sandbox secret is saved with %s", (_case, change, expected) => {
  expect(received(sandboxSecrets["sandboxSecrets.save"], { ...secret, ...change })).toEqual(expected);
});

/**
 * Taking the plaintext out leaves the fields that both stages share, ready for a ciphertext to be
 * added.
 */
const { value: _key, ...sealedCredential } = credential;
const { value: _value, ...sealedSecret } = secret;

test.each([
  ["an API key", createApiCredentialInput, sealedCredential],
  ["a 1Password token", updateOnePasswordInput, { projectId: id }],
  ["a sandbox secret", saveSandboxSecretInput, sealedSecret],
  ["a run's sandbox secret", saveRunSandboxSecretInput, { runId: id, token: "t", scope: "thread" }],
])("the controller takes %s only when it is sealed", (_case, input, fields) => {
  // These inputs are bare schemas and not operations, so they are parsed directly.
  const takes = (secrets: object) => input.safeParse({ ...fields, ...secrets }).success;
  expect(takes({ ciphertext: "c2s=" })).toBe(true);
  // In turn: empty, characters outside the accepted base64 alphabet, three pads where two are the
  // most, and one character over the limit.
  const faults = ["", "c2-_", "c===", "A".repeat(64_001)].map((ciphertext) => ({ ciphertext }));
  // The last case has a good ciphertext and fails only for the plaintext beside it. Filtering by
  // acceptance makes a failure show which faults got through.
  expect([...faults, { ciphertext: "c2s=", value: "sk-1" }].filter(takes)).toEqual([]);
});

// Null has to be sent explicitly, since the app is nullable here but not optional.
test("a secret that all apps share is removed without an app", () => {
  const shared = { ...sealedSecret, app: null };
  expect(received(sandboxSecrets["sandboxSecrets.remove"], shared)).toEqual(shared);
});

// A single trailing line break is enough to refuse a value, and the limit itself, 16,384, still
// passes.
test.each([
  ["", "Enter a value."],
  ["x".repeat(16_385), "Values are limited to 16384 characters."],
  ["s\n", "Values must be a single line."],
  ["a\rb", "Values must be a single line."],
  ["a\0b", "Values must be a single line."],
  ["x".repeat(16_384), null],
])("a secret's value is checked before it is sealed", (value, problem) => {
  expect(secretValueProblem(value)).toBe(problem);
});
