/*
 * Tests the topic list and the creation of topics without a page, against a service whose list
 * answers each test gives by hand. `openList` sets both up on one shared project, as they
 * influence each other through it. Because answers are held back, a test can decide their order,
 * and can look at the state between a request and its answer.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { effectScope, ref } from "vue";
import { toast } from "#kit/toast.ts";
import type { ForumList, ForumProject, ForumTopicSummary } from "../../shell/services/forum/forum-service.ts";
import { type TopicListService, useTopicCreation, useTopicList } from "./topic-list.ts";

const author = { userId: "me", botSlug: null, name: "Ada", avatarUrl: null, title: null };
/**
 * The project is "shop" even where a test answers for "blog"; the list goes by which request was
 * answered and does not look at this field.
 */
const topic = (id: string, more: Partial<ForumTopicSummary> = {}): ForumTopicSummary => ({
  id,
  projectId: "shop",
  title: id,
  topicType: "question",
  state: "open",
  pinned: false,
  author,
  lastReplyAuthor: null,
  replyCount: 0,
  lastPostAt: "2026-01-01T00:00:00.000Z",
  createdAt: "2026-01-01T00:00:00.000Z",
  ...more,
});
/**
 * The default stands second, so that simply taking the first project would be noticed.
 */
const projects: ForumProject[] = [
  { id: "blog", name: "Blog", isDefault: false },
  { id: "shop", name: "Shop", isDefault: true },
];

let scope = effectScope();
beforeEach(() => {
  scope = effectScope();
});
afterEach(() => {
  // Ends the watchers of this test's list, which would otherwise go on reacting.
  scope.stop();
  vi.restoreAllMocks();
});

function openList() {
  // Keeps the requests in the order they were made: `asked[0]` is the first load, and each waits
  // until the test settles its `answer`.
  const asked: { request: Parameters<TopicListService["list"]>[0]; answer: PromiseWithResolvers<ForumList> }[] = [];
  const service: TopicListService = {
    draftKey: (name) => name,
    list(request) {
      const answer = Promise.withResolvers<ForumList>();
      asked.push({ request, answer });
      return answer.promise;
    },
    createTopic: vi.fn(async () => ({ topicId: "new", postId: "post" })),
    openTopic: vi.fn(async () => undefined),
  };
  // Starts without a project, so the list has to choose the default itself, and the creation then
  // works with that choice.
  const projectId = ref<string | null>(null);
  const draft = ref("");
  const isUploading = ref(false);
  // `run` gives undefined only for a scope that was stopped; this one is new for each test.
  const [list, creation] = scope.run(() => [
    useTopicList({ service, projectId, projects: () => projects, projectsPending: () => false }),
    useTopicCreation({ service, projectId, draft, isUploading: () => isUploading.value }),
  ])!;
  const counts = () => list.filters.value.map(({ label, count }) => `${label} ${count}`);
  return { asked, service, projectId, draft, isUploading, list, creation, counts };
}

test("the default project's topics are counted by how their work stands, as far as anybody knows", async () => {
  const { asked, list, counts } = openList();
  // Nothing is awaited before this: the project is chosen and the first request made while the
  // list is being set up.
  expect([asked[0]!.request, counts()]).toEqual([
    { projectId: "shop", limit: 200 },
    ["All topics –", "Discussions –", "Closed –"],
  ]);
  // Without work only the plain statuses are offered, so the open topic "a" counts under
  // "Discussions".
  asked[0]!.answer.resolve({ topics: [topic("a"), topic("b", { state: "closed" })], hasWork: false });
  await vi.waitFor(() => expect(counts()).toEqual(["All topics 2", "Discussions 1", "Closed 1"]));

  // Not awaited, because it cannot finish before the next line gives the answer. The request
  // itself is made at once.
  void list.refresh();
  asked[1]!.answer.resolve({ topics: [topic("a", { work: { status: "needs_you" } }), topic("b")], hasWork: true });
  await vi.waitFor(() => expect(counts().slice(0, 3)).toEqual(["All topics 2", "Needs you 1", "In progress 0"]));
  list.status.value = "needs_you";
  expect(list.shown.value.map(({ id }) => id)).toEqual(["a"]);
});

test("topics of another project never show, however late they come", async () => {
  const { asked, list, projectId } = openList();
  projectId.value = "blog";
  await vi.waitFor(() => expect(asked).toHaveLength(2));
  // The newer request is answered first. The older one for "shop" then arrives with number 1 while
  // the latest is 2, and is dropped.
  asked[1]!.answer.resolve({ topics: [topic("post")], hasWork: false });
  asked[0]!.answer.resolve({ topics: [topic("order")], hasWork: false });
  await vi.waitFor(() => expect(list.isLoading.value).toBe(false));
  expect(list.shown.value.map(({ id }) => id)).toEqual(["post"]);
  projectId.value = "shop";
  await vi.waitFor(() => expect(asked).toHaveLength(3));
  // The topics of "blog" are gone as soon as the project changes, before the new answer.
  expect(list.shown.value).toEqual([]);
  asked[2]!.answer.reject(new Error("Away."));
  await vi.waitFor(() => expect(list.failure.value).toEqual(new Error("Away.")));
});

test("the first line of a draft becomes the title, and a draft of another project stays", async () => {
  const { creation, draft, isUploading, projectId, service } = openList();
  // Leading spaces, a heading mark and a second line must all be kept out of the title; the 300
  // letters are cut to 160. The body keeps everything but the outer spaces.
  const long = `  ## ${"x".repeat(300)}\nMore`;
  draft.value = long;
  isUploading.value = true;
  await creation.createFromDraft();
  // While something uploads the call ends without an error and leaves the draft alone.
  expect(service.createTopic).not.toHaveBeenCalled();
  isUploading.value = false;
  await creation.createFromDraft();
  expect(service.createTopic).toHaveBeenCalledWith({
    projectId: "shop",
    title: "x".repeat(160),
    topicType: "request",
    body: long.trim(),
  });
  expect([draft.value, vi.mocked(service.openTopic).mock.lastCall]).toEqual(["", ["new", "shop"]]);

  draft.value = "Same words";
  const creating = creation.createFromDraft();
  // `createFromDraft` has already taken "shop" and the text by now. When the topic is there, the
  // chosen project is another one, so the same words are left standing.
  projectId.value = "blog";
  await creating;
  expect(draft.value).toBe("Same words");

  const told = vi.spyOn(toast, "error").mockReturnValue("");
  // An error with an empty message has nothing to tell, so the general sentence is shown instead.
  vi.mocked(service.createTopic).mockRejectedValueOnce(new Error(""));
  await creation.createFromDraft();
  expect([told.mock.lastCall, draft.value]).toEqual([["Could not create the topic."], "Same words"]);
});
