/*
 * Checks the conversation against temporary stores: sending, forum posts, the reported context and
 * the device's own project. Sends and forum replies go in at one end, and the tests read the
 * forum's posts, the count of pending turns and the context at the other. The steps within a test
 * build on one another, so their order matters.
 */
import { randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import { expect, test } from "vitest";
import { temporaryTarn } from "#test/tarn.ts";

const PICTURE = {
  filename: "a.png",
  mediaType: "image/png",
  byteSize: 70,
  url: `data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==`,
};

test("a message is posted once, opens the conversation, and opens it again when it was closed", async () => {
  const { forum, posts, scope, scopeKey, send, tarn, tarnTurns } = await temporaryTarn();
  const requestId = randomUUID();
  const first = await send("Hello", requestId);
  // The same id with the same body gives back the first post. The same id with another body is
  // refused, because the hash kept with the turn differs.
  expect(await send("Hello", requestId)).toEqual(first);
  await expect(send("Bye", requestId)).rejects.toThrow("This request id already belongs to a different message.");
  expect(forum.get(first.topicId, null)).toMatchObject({ title: "Tarn · app", topicType: "question" });

  forum.setState({ topicId: first.topicId, state: "closed" });
  await tarn.send({ ...scope, requestId: randomUUID(), body: "Look", attachments: [PICTURE, PICTURE] });
  expect(forum.get(first.topicId, null).state).toBe("open");
  expect(posts()).toEqual(["Hello", expect.stringMatching(/^Look\n\n!\[.*\n\n!\[/)]);
  // One turn for "Hello" and one for "Look". Neither the repeated send nor the refused one queued
  // anything.
  expect(tarnTurns.countPending(scopeKey)).toBe(2);
});

test("what the person writes in the forum queues a turn, a bot's post none, nor does any while Tarn is off", async () => {
  const { forum, person, scope, scopeKey, send, tarnAutonomy, tarnTurns } = await temporaryTarn();
  const { topicId } = await send("Hello");
  forum.reply({ topicId, body: "And this", author: person });
  forum.reply({ topicId, body: "I am a bot", author: { botSlug: "writer" } });
  // "Hello" and "And this" count; the bot's post does not, or Tarn's own replies would call for
  // further turns.
  expect(tarnTurns.countPending(scopeKey)).toBe(2);
  tarnAutonomy.setState(scope, "disabled");
  forum.reply({ topicId, body: "Anybody?", author: person });
  expect(tarnTurns.countPending(scopeKey)).toBe(2);
  await expect(send("Hello?")).rejects.toThrow("Enable Tarn in this context first.");
});

test("the context tells whether Tarn works, and why it does not answer", async () => {
  const { begin, end, pass, scope, send, tarn, tarnAutonomy } = await temporaryTarn();
  const { topicId } = await send("Hello");
  const calm = { topicId, enabled: true, replyFailed: false, lastError: null, working: true };
  expect(tarn.context(scope)).toMatchObject(calm);
  // A failed turn can begin again until the third failure. After that begin gives null, and the
  // context shows the error instead of work.
  for (let attempt = 0; attempt < 3; attempt++) end(begin()!, { error: "The model is away." });
  expect(begin()).toBeNull();
  const failed = { replyFailed: true, lastError: "The model is away.", working: false };
  expect(tarn.context(scope)).toMatchObject(failed);
  expect(tarnAutonomy.view(scope).status.blockedReason).toMatch(/^Three review attempts failed\. .* Run now or new/);

  pass(24 * 60);
  const later = begin()!;
  expect(tarn.context(scope)).toMatchObject({ working: true });
  // The turn still runs, yet a paused scope never counts as working. The turn may finish all the
  // same, and its reply clears the failure.
  tarnAutonomy.setState(scope, "paused");
  expect(tarn.context(scope)).toMatchObject({ working: false });
  end(later, { reply: "Here I am." });
  expect(tarn.context(scope)).toMatchObject({ ...calm, working: false });
});

test("the device's conversation has a project that nobody sees, and its folder comes back when it is gone", async () => {
  const { database, projects, tarn, tarnScopes } = await temporaryTarn();
  expect(tarn.context({})).toMatchObject({ project: null, enabled: false });
  const { projectId } = await tarnScopes.enable({});
  expect(tarn.context({}).project).toEqual({ id: projectId, name: "Tarn", kind: "tarn" });
  expect(projects.list().map(({ id }) => id)).not.toContain(projectId);
  expect(() => tarn.context({ projectId })).toThrow("Project not found on this device.");

  const { hostPath, revision } = projects.grant(projectId);
  await tarnScopes.ensureDeviceSource();
  // With the folder in place nothing is granted anew, so the revision stays. Only once the folder
  // is deleted must it come back, at the same path.
  expect(projects.grant(projectId).revision).toBe(revision);
  expect(hostPath.startsWith(database.dataDir)).toBe(true);
  await rm(hostPath, { recursive: true });
  await tarnScopes.ensureDeviceSource();
  await expect(projects.assertGrant(projectId)).resolves.toMatchObject({ hostPath });
});
