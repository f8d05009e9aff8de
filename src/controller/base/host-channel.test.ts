/*
 * Drives the channel through a port that merely collects what is posted, while the tests play main
 * and feed replies to `handle`. The clock is faked around each test, so a request's time-out is
 * reached by advancing it, and leftover timers can be counted. Each test opens a channel of its
 * own, whose ids count from 0, which is why replies can name fixed ids.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { HOST_REQUEST_TIMEOUT_MS } from "#ipc/host-messages.ts";
import {
  API_KEY_UNLOCK_REFUSED,
  createHostChannel,
  MCP_SEAL_REFUSED,
  MCP_UNLOCK_REFUSED,
  ONEPASSWORD_UNLOCK_REFUSED,
  SECRET_SEAL_REFUSED,
  SECRET_UNLOCK_REFUSED,
} from "./host-channel.ts";

const project = "6f6a1d52-3b07-4b9e-9d2c-0a8f4f1f2b11";
const secret = "ab".repeat(32);

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

function connect() {
  const posted: unknown[] = [];
  const channel = createHostChannel({ post: (message) => posted.push(message) });
  const answer = (hostReply: unknown) => channel.handle({ hostReply });
  return { channel, posted, answer };
}

test("requests of all kinds share one count, and each caller gets its own answer", async () => {
  const { channel, posted, answer } = connect();
  const credential = channel.unlockMcpCredential(project);
  const sealed = channel.sealInstallationSecret("supabase", secret);
  const secrets = channel.unlockSandboxSecrets(project, null);
  expect(posted).toEqual([
    { hostRequest: { id: 0, type: "unlockMcpCredential", connectionId: project } },
    { hostRequest: { id: 1, type: "sealInstallationSecret", name: "supabase", secret } },
    { hostRequest: { id: 2, type: "unlockSandboxSecrets", projectId: project, threadId: null } },
  ]);

  // Replies come in the reverse order of the requests, so only the id can bring each to its
  // caller.
  answer({ id: 2, ok: false, reason: "The keychain is locked." });
  answer({ id: 1, ok: true, sealed: "c2VhbGVk" });
  answer({ id: 0, ok: true, credential: "{}" });
  // Main's `credential` reaches the caller as `payload`.
  expect(await credential).toEqual({ ok: true, payload: "{}" });
  expect(await sealed).toEqual({ ok: true, sealed: "c2VhbGVk" });
  expect(await secrets).toEqual({ ok: false, reason: "The keychain is locked." });
});

// The first reply lacks `apiKey`. The third has it, so the field check alone would let it through,
// and its refusal depends on the schema. The clock is not advanced here, so no case may lean on
// the time-out.
test.each([
  ["the success of another kind", { id: 0, ok: true, token: "t" }],
  ["a reason that is too long", { id: 0, ok: false, reason: "x".repeat(501) }],
  ["a success with fields of two kinds", { id: 0, ok: true, apiKey: "k", token: "t" }],
])("%s is the kind's refusal at once", async (_name, reply) => {
  const { channel, answer } = connect();
  const key = channel.unlockApiCredential("openai");
  expect(answer(reply)).toBe(true);
  expect(await key).toEqual({ ok: false, reason: API_KEY_UNLOCK_REFUSED });
});

test("an answer without a readable id leaves the request to its time-out, and a late answer is ignored", async () => {
  const { channel, answer } = connect();
  const settled = vi.fn();
  const token = channel.unlockOnePasswordToken(project).then(settled);
  // Request 0 is the one waiting. The id 7 is well formed but belongs to no request, and `2 ** 53`
  // is past the safe integers.
  for (const id of [-1, 1.5, "0", 2 ** 53, 7]) answer({ id, ok: true, token: "t" });
  await vi.advanceTimersByTimeAsync(HOST_REQUEST_TIMEOUT_MS - 1);
  expect(settled).not.toHaveBeenCalled();

  await vi.advanceTimersByTimeAsync(1);
  await token;
  expect(settled).toHaveBeenCalledWith({ ok: false, reason: ONEPASSWORD_UNLOCK_REFUSED });
  // True, because `handle` tells the shape of a message, not whether somebody still waited for it.
  expect(answer({ id: 0, ok: true, token: "t" })).toBe(true);
});

test("a close refuses what waits, in order, and posts nothing more", async () => {
  const { channel, posted } = connect();
  const refusals: string[] = [];
  const note = (result: { ok: boolean; reason?: string }) => refusals.push(result.reason ?? "answered");
  const waiting = [channel.sealMcpCredential("{}").then(note), channel.unlockMcpCredential(project).then(note)];
  channel.close();
  await Promise.all(waiting);
  expect(refusals).toEqual([MCP_SEAL_REFUSED, MCP_UNLOCK_REFUSED]);

  expect(await channel.unlockInstallationSecret("supabase")).toEqual({ ok: false, reason: SECRET_UNLOCK_REFUSED });
  channel.showNotification({
    type: "notification",
    title: "Done",
    body: "",
    subject: null,
    anchor: null,
    requireInteraction: false,
  });
  expect(posted).toHaveLength(2);
  // Each refused request must also have stopped its time limit.
  expect(vi.getTimerCount()).toBe(0);
});

test("a link that cannot post refuses at once", async () => {
  const channel = createHostChannel({
    post() {
      throw new Error("closed");
    },
  });
  expect(await channel.sealInstallationSecret("supabase", secret)).toEqual({ ok: false, reason: SECRET_SEAL_REFUSED });
});

test("only host replies are taken", () => {
  const { channel } = connect();
  // `handle` is passed without its channel, so it must not depend on `this`. An empty `hostReply`
  // still counts as one.
  expect([{ id: 0, request: { type: "close" } }, null, "hostReply", { hostReply: "" }].map(channel.handle)).toEqual([
    false,
    false,
    false,
    true,
  ]);
});
