/*
 * Runs the forum service against a scripted bridge, so no controller or real router takes part.
 * The first test fixes the exact strings for draft keys, links and router paths, with ids that
 * need escaping. The second lists the same topic twice through one service, first while the work
 * overview is unavailable and then with an answer for it, and compares the merged result.
 */
import { expect, test, vi } from "vitest";
import { ref } from "vue";
import { fail, scriptedBridge } from "#test/scripted-bridge.ts";
import { createForumService } from "./forum-service.ts";

const id = "9b2f6a10-0000-4000-8000-00000000000a";

test("links and drafts name topic, project and person", async () => {
  const router = { push: vi.fn(async () => undefined) };
  const scopeKey = ref<string | null>(null);
  const { draftKey, links, openTopic } = createForumService({
    bridge: scriptedBridge({}),
    router,
    identity: { scopeKey },
  } as never);
  // Taken while the scope key is still null, which gives the "none" segment. The service reads the
  // ref on each call, so the later key for "t" carries "me" without a new service.
  const before = draftKey("new:a");
  scopeKey.value = "me";
  await openTopic("a/b", "c d");
  expect([
    before,
    draftKey("t"),
    links.list(),
    links.list("c d"),
    links.topic("a/b", "c d"),
    links.thread("a/b"),
  ]).toEqual([
    "tarn:forum:draft:none:new:a",
    "tarn:forum:draft:me:t",
    "#/forum",
    "#/forum?project=c%20d",
    "#/forum/a%2Fb?project=c%20d",
    "#/thread/a%2Fb",
  ]);
  // The router gets the path without the "#" that the links carry, escaped in the same way.
  expect(router.push.mock.lastCall).toEqual(["/forum/a%2Fb?project=c%20d"]);
});

test("topics are listed with where their work stands, and without it while nobody knows", async () => {
  const author = { userId: null, botSlug: "writer", name: "Writer", avatarUrl: null, title: null };
  const at = "2026-01-01T00:00:00.000Z";
  const topic = { id, projectId: id, title: "T", topicType: "status", state: "open", pinned: false, author };
  const listed = { ...topic, lastPostAt: at, createdAt: at, lastReplyAuthor: null, replyCount: 0 };
  // The code "unavailable" counts as an expected absence, so the work lookup gives null and the
  // list still resolves.
  const bridge = scriptedBridge({
    "forum.list": () => [listed],
    "tarn.overview": () => fail("unavailable", "Not in this build."),
  });
  const service = createForumService({ bridge, router: {}, identity: {} } as never);
  expect(await service.list({ projectId: id })).toEqual({ topics: [listed], hasWork: false });

  const work = {
    status: "needs_you" as const,
    nextStep: "",
    leadWorking: false,
    needsYou: true,
    requests: [],
    goal: null,
    workstreams: [],
  };
  bridge.answers["tarn.overview"] = () => ({
    truncated: false,
    topics: [{ id, projectId: id, projectName: "P", title: "T", updatedAt: at, work }],
  });
  // The topic is matched to its work by id, and the overview is asked again on each call.
  expect(await service.list({ projectId: id })).toEqual({ topics: [{ ...listed, work }], hasWork: true });
});
