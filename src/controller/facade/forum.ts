import { randomUUID } from "node:crypto";
import type { z } from "zod";
import type { forum as requests } from "#ipc/forum.ts";
import { type LocalForumWaitingOn, MOST_WAITING_ON } from "#ipc/forum.ts";
import type { ModelAttachment } from "#lib/agent-engines/history/attachment-text.ts";
import { systemBotName } from "#lib/bots/bot-seeds.ts";
import type { Summons } from "#lib/forum-agents/summons.ts";
import { NO_SUMMONS } from "#lib/forum-agents/summons.ts";
import type { ForumAgentSlug } from "#shared/forum-agents/roster.ts";
import type { RunAttachments } from "../storage/attachments.ts";
import type { Database } from "../storage/database.ts";
import type { LocalForum } from "../storage/forum/forum.ts";
import type { LocalForumMentions } from "../storage/forum/mentions.ts";
import type { Runs } from "../storage/runs/runs.ts";
import type { LocalTarn } from "../storage/tarn/local-tarn.ts";
import type { Threads } from "../storage/threads/threads.ts";
import type { Admission } from "./admission.ts";
import type { Listeners } from "./listeners.ts";
import { withAttachments } from "./with-attachments.ts";

type Request<Name extends keyof typeof requests> = z.output<(typeof requests)[Name]["request"]>;

/** A claimed turn of a specialist that is to begin. */
export type ForumTurnStart = {
  mentionId: string;
  /** When it was claimed: the start counts only while that claim holds. */
  claimedAt: string;
  projectId: string;
  slug: ForumAgentSlug;
  prompt: string;
  /** What goes with the prompt. */
  files?: readonly ModelAttachment[];
  engineId?: string | undefined;
};

type ForumFacadeOptions = {
  admission: Admission;
  attachments: RunAttachments;
  database: Database;
  forum: LocalForum;
  forumMentions: LocalForumMentions;
  runs: Runs;
  tarn: LocalTarn;
  threads: Threads;
  listeners: Listeners;
};

/** What the person does in the forum, and the start of the turns in which specialists answer. */
export class ForumFacade {
  readonly #options: ForumFacadeOptions;

  constructor(options: ForumFacadeOptions) {
    this.#options = options;
    const { forum, forumMentions, listeners, tarn } = options;
    forum.onPost = (post) => {
      tarn.recordPost(post);
      return forumMentions.recordForPost(post);
    };
    forum.onStored = (post) => {
      listeners.notifyForumStored(post);
      // Where Tarn is on, it answers what the person writes in its conversation.
      if ("userId" in post.author) listeners.notifyTarnPosted();
    };
  }

  /** A topic as the person sees it, with the specialists that it waits for. */
  getForumTopic(topicId: string) {
    const { admission, database, forum } = this.#options;
    return admission.admit(() => ({
      ...forum.get(topicId, database.installationId),
      waitingOn: this.forumWaitingOn(topicId),
    }));
  }

  async createForumTopic(request: Request<"forum.createTopic">) {
    const { admission, forum } = this.#options;
    const { summons, ...created } = await admission.admit(() =>
      forum.createTopic({ ...request, author: this.#person() }),
    );
    this.afterForumPost(created.topicId, summons);
    return created;
  }

  async replyForumTopic(request: Request<"forum.reply">) {
    const { admission, forum } = this.#options;
    const { summons, postId } = await admission.admit(() => forum.reply({ ...request, author: this.#person() }));
    this.afterForumPost(request.topicId, summons);
    return { postId };
  }

  async setForumTopicState(request: Request<"forum.setState">) {
    const { admission, forum } = this.#options;
    await admission.admit(() => forum.setState(request));
    // Its turns had waited while it was closed.
    if (request.state !== "closed") this.wakeForumTurns(request.topicId);
    return { ok: true };
  }

  /** The specialists whose answers a topic still expects, the longest awaited first. */
  forumWaitingOn(topicId: string): LocalForumWaitingOn[] {
    return this.#options.forumMentions
      .forTopic(topicId)
      .filter(({ status }) => status === "pending" || status === "running")
      .slice(0, MOST_WAITING_ON)
      .map(({ id, targetBotSlug, status, mentionedByBotSlug, createdAt, runId }) => ({
        id,
        kind: "bot",
        botSlug: targetBotSlug,
        userId: null,
        working: status === "running",
        askedByBotSlug: mentionedByBotSlug,
        createdAt,
        ...(runId && { runId }),
      }));
  }

  /** Begins a specialist's turn in a hidden thread of its own; null when the claim no longer holds. */
  startForumTurn({ mentionId, claimedAt, projectId, slug, prompt, files, engineId }: ForumTurnStart) {
    const { admission, attachments, forumMentions, listeners, runs, threads } = this.#options;
    return admission.admit(async () => {
      const threadId = randomUUID();
      const firstRunId = runs.newId();
      const intent = { prompt, engineId, mode: "asking" as const };
      try {
        await withAttachments(attachments, firstRunId, files, (staged) =>
          threads.start(
            { threadId, projectId, title: systemBotName(slug) ?? slug, intent },
            {
              attachments: staged,
              firstRunId,
              agent: {
                slug,
                bind(thread, run) {
                  if (!forumMentions.bind(mentionId, claimedAt, thread, run)) throw new ClaimExpired();
                },
              },
            },
          ),
        );
        listeners.notifyAccepted(threadId);
        return { threadId, runId: firstRunId };
      } catch (error) {
        if (error instanceof ClaimExpired) return null;
        throw error;
      }
    });
  }

  /** Lets the turns begin that a new post summoned, and the topic be told of a limit. */
  afterForumPost(topicId: string, summons: Summons): void {
    if (summons.pending.length > 0 || summons.notice) this.wakeForumTurns(topicId, summons);
  }

  wakeForumTurns(topicId: string, summons: Summons = NO_SUMMONS): void {
    this.#options.listeners.notifyForumPosted(topicId, summons);
  }

  #person() {
    return { userId: this.#options.database.installationId };
  }
}

/** Undoes the start of a turn that somebody else has taken meanwhile. */
class ClaimExpired extends Error {
  constructor() {
    super("Forum dispatch claim expired before the run was created");
  }
}
