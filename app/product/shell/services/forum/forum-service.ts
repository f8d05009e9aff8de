import { type InjectionKey, inject } from "vue";
import type { Router } from "vue-router";
import type { LocalForumMentionables, LocalForumTopicSummary } from "#ipc/forum.ts";
import type { OperationName, OperationRequest } from "#ipc/operations.ts";
import type { TarnTopicWork } from "#ipc/tarn.ts";
import type { WindowBridge } from "#ipc/window-bridge.ts";
import { FORUM_BODY_MAX } from "#shared/forum/vocab.ts";
import { callOperation, OperationFailure } from "../../base/call-operation.ts";
import { tooLong } from "../../base/too-long.ts";
import type { ProductServices } from "../host/product-services.ts";

export type ForumProject = { id: string; name: string; isDefault: boolean };
export type ForumTopicSummary = LocalForumTopicSummary & { work?: Pick<TarnTopicWork, "status"> | undefined };
export type ForumList = {
  topics: ForumTopicSummary[];
  /** Whether somebody keeps track of the topics' work. Without it nobody can say which of them need the person. */
  hasWork: boolean;
};
export type SummonTarget =
  LocalForumMentionables["targets"][number] | { kind: "human"; handle: string; name: string; userId: string };

export type ForumService = ReturnType<typeof createForumService>;
export const forumServiceKey: InjectionKey<ForumService> = Symbol("tarn.forum");
export const useForumService = (): ForumService => inject(forumServiceKey)!;

type ForumServiceOptions = {
  bridge: Pick<WindowBridge, "invoke">;
  router: Pick<Router, "push">;
  identity: Pick<ProductServices["identity"], "scopeKey">;
};

/** The forum as its pages know it. */
export function createForumService({ bridge, router, identity }: ForumServiceOptions) {
  const call = <Name extends OperationName>(name: Name, request?: OperationRequest<Name>) =>
    callOperation(bridge, name, request);
  const change = async (done: Promise<unknown>): Promise<void> => {
    await done;
  };
  const withProject = (path: string, projectId?: string) =>
    projectId ? `${path}?project=${encodeURIComponent(projectId)}` : path;
  const topicPath = (topicId: string, projectId?: string) =>
    withProject(`/forum/${encodeURIComponent(topicId)}`, projectId);

  /** What Tarn knows, or null where there is none to ask. The forum does without. */
  async function fromTarn<Known>(asked: Promise<Known>): Promise<Known | null> {
    try {
      return await asked;
    } catch (error) {
      const isAbsent = error instanceof OperationFailure && error.code === "unavailable";
      if (!isAbsent) console.warn("Tarn could not be asked about the forum", error);
      return null;
    }
  }
  /** Where the work of a project's topics stands, by their ids. */
  async function work(projectId: string): Promise<ReadonlyMap<string, TarnTopicWork> | null> {
    const overview = await fromTarn(call("tarn.overview", { projectId }));
    return overview && new Map(overview.topics.map((topic) => [topic.id, topic.work]));
  }

  return {
    async projects(): Promise<ForumProject[]> {
      const projects = await call("projects.list");
      return projects.map(({ id, name, isDefault }) => ({ id, name, isDefault }));
    },
    get viewerId(): string | null {
      return identity.scopeKey.value;
    },
    canPin: true,
    /** The place on this device where the draft of a post is kept. */
    draftKey: (topicKey: string): string => `tarn:forum:draft:${identity.scopeKey.value ?? "none"}:${topicKey}`,
    links: {
      list: (projectId?: string): string => `#${withProject("/forum", projectId)}`,
      topic: (topicId: string, projectId?: string): string => `#${topicPath(topicId, projectId)}`,
      thread: (threadId: string): string => `#/thread/${encodeURIComponent(threadId)}`,
    },
    openTopic: (topicId: string, projectId?: string) => router.push(topicPath(topicId, projectId)),

    async list(request: OperationRequest<"forum.list">): Promise<ForumList> {
      const [topics, known] = await Promise.all([call("forum.list", request), work(request.projectId)]);
      return {
        topics: topics.map((topic) => ({ ...topic, work: known?.get(topic.id) })),
        hasWork: known !== null,
      };
    },
    work,
    /** Whether Tarn follows what is discussed in a project. */
    isFollowed: async (projectId: string): Promise<boolean> =>
      (await fromTarn(call("tarn.context", { projectId })))?.enabled ?? false,
    /** Whether a topic is the person's talk with Tarn, in a project or about the whole device. */
    isTarnTalk: async (topicId: string, scope: OperationRequest<"tarn.context">): Promise<boolean> =>
      (await fromTarn(call("tarn.context", scope)))?.topicId === topicId,
    get: (topicId: string) => call("forum.get", { topicId }),
    createTopic: async (request: OperationRequest<"forum.createTopic">) =>
      call("forum.createTopic", withinLimit(request)),
    reply: async (request: OperationRequest<"forum.reply">) => call("forum.reply", withinLimit(request)),
    /** Stops a specialist at work. */
    stopAnswer: (runId: string) => change(call("runs.cancel", { runId })),
    editPost: async (request: OperationRequest<"forum.editPost">) =>
      change(call("forum.editPost", withinLimit(request))),
    toggleReaction: (request: OperationRequest<"forum.toggleReaction">) =>
      change(call("forum.toggleReaction", request)),
    setState: (request: OperationRequest<"forum.setState">) => change(call("forum.setState", request)),
    setPinned: (request: OperationRequest<"forum.setPinned">) => change(call("forum.setPinned", request)),
    postHistory: (postId: string) => call("forum.postHistory", { postId }),
    mentionables: async (): Promise<SummonTarget[]> => (await call("forum.mentionables")).targets,
  };
}

/** A post that is too long comes back with what the person can do about it. */
export function withinLimit<Request extends { body: string }>(request: Request, what = "A post"): Request {
  const advice = "Shorten it, or attach a part as a file.";
  const reason = tooLong(request.body, { what, most: FORUM_BODY_MAX, advice });
  if (reason) throw new Error(reason);
  return request;
}
