/*
 * Checks the messages between the controller and main at their limits: requests, replies and
 * events are parsed whole, and the helpers that recognise a message or read its id are given
 * broken ones. The schemas are strict, so a field too many fails a message just as a missing one
 * does. What matters most is that a malformed reply can still be matched to its request.
 */
import { describe, expect, test } from "vitest";
import {
  hostEventMessage,
  hostMessageId,
  hostReplyMessage,
  hostRequestMessage,
  isHostReplyShape,
  unlockApiCredentialResult,
} from "./host-messages.ts";

const ID = "00000000-0000-4000-8000-000000000001";
/**
 * 16 digits four times make the 64 that an installation secret must have; slicing off one gives
 * the 63 that are refused.
 */
const HEX = "0123456789abcdef".repeat(4);

describe("host requests", () => {
  test.each([
    ["an MCP connection's", { type: "unlockMcpCredential", connectionId: ID }, true],
    ["one with a field of another type", { type: "unlockMcpCredential", connectionId: ID, payload: "{}" }, false],
    ["an installation secret", { type: "sealInstallationSecret", name: "supabase", secret: HEX }, true],
    ["a secret in upper case", { type: "sealInstallationSecret", name: "supabase", secret: HEX.toUpperCase() }, false],
    ["a secret of 63 digits", { type: "sealInstallationSecret", name: "supabase", secret: HEX.slice(1) }, false],
    ["a project's own secrets", { type: "unlockSandboxSecrets", projectId: ID, threadId: null }, true],
    ["secrets of a thread left open", { type: "unlockSandboxSecrets", projectId: ID }, false],
    ["a key of no provider", { type: "unlockApiCredential", provider: "api" }, false],
  ])("%s", (_name, request, fits) => {
    // Id 0 is the lowest that is allowed, so these rows also show that counting may start there.
    expect(hostRequestMessage.safeParse({ hostRequest: { id: 0, ...request } }).success).toBe(fits);
  });
});

describe("host replies", () => {
  const secret = { scope: "thread", repo: ".", app: null, name: "API_KEY", value: "x" };

  // A reply carries no type, so it has to match one member of the union exactly. With both a
  // credential and a ciphertext it matches none.
  test.each([
    ["a credential", { ok: true, credential: "{}" }, true],
    ["two answers at once", { ok: true, credential: "{}", ciphertext: "QQ==" }, false],
    ["ciphertext that is no base64", { ok: true, ciphertext: "a-b" }, false],
    ["500 secrets", { ok: true, secrets: Array(500).fill(secret) }, true],
    ["501 secrets", { ok: true, secrets: Array(501).fill(secret) }, false],
    ["a secret of the folder above", { ok: true, secrets: [{ ...secret, repo: ".." }] }, false],
    ["a secret whose name begins with a digit", { ok: true, secrets: [{ ...secret, name: "1A" }] }, false],
    ["a refusal", { ok: false, reason: "x".repeat(500) }, true],
    ["a refusal of 501 characters", { ok: false, reason: "x".repeat(501) }, false],
  ])("%s", (_name, reply, fits) => {
    expect(hostReplyMessage.safeParse({ hostReply: { id: 7, ...reply } }).success).toBe(fits);
  });

  test("main's own answers fit the type that was asked", () => {
    expect(unlockApiCredentialResult.safeParse({ ok: true, apiKey: "k" }).success).toBe(true);
    // A token is a valid answer to another type of request, so hostReplyMessage would let it
    // through; only the result schema of the type that was asked tells them apart.
    expect(unlockApiCredentialResult.safeParse({ ok: true, token: "k" }).success).toBe(false);
  });

  test("a malformed message can still be told apart, and answered when its id can be read", () => {
    // The empty reason breaks the refusal's minimum of one character, while the id stays readable.
    const malformed = { hostReply: { id: 7, ok: false, reason: "" } };
    expect(isHostReplyShape(malformed)).toBe(true);
    expect(hostMessageId(malformed, "hostReply")).toBe(7);
    expect(hostMessageId(malformed, "hostRequest")).toBeNull();
    // The number 2 ** 53 is whole but beyond the safe integers, the only ones that z.int() takes.
    for (const hostReply of ["7", null, { id: -1 }, { id: 1.5 }, { id: "3" }, { id: 2 ** 53 }]) {
      expect(hostMessageId({ hostReply }, "hostReply")).toBeNull();
    }
    expect([null, undefined, "hostReply", {}].some(isHostReplyShape)).toBe(false);
  });
});

test("a host event is about a thread, a forum topic or the inbox", () => {
  const about = (subject: string | null) => ({
    hostEvent: { type: "notification", title: "Done", body: "", subject, anchor: null, requireInteraction: true },
  });
  const fits = [`thread:${ID}`, null, `project:${ID}`].map(
    (subject) => hostEventMessage.safeParse(about(subject)).success,
  );
  expect(fits).toEqual([true, true, false]);
});
