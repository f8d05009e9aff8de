/*
 * Serves the forum tools: opening a topic, replying to one, reading one and attaching a file from
 * the workspace. The three that write go through `posting`, which demands a running run and turns
 * the forum's refusals into HTTP errors. Ordinary runs open topics and specialists reply, and
 * neither may do the other's part. After a post the controller is handed its summons, and then the
 * thread's change is announced. Project and author come from the caller, so an agent can't pick
 * them.
 */
import { basename } from "node:path";
import { forumMediaTypeForFilename } from "#lib/forum/prepare-upload.ts";
import { mentionHandlesForPost } from "#lib/forum-agents/governor.ts";
import {
  forumAttachWorkspaceFileToolBody,
  forumCreateTopicToolBody,
  forumReadTopicToolBody,
  forumReplyToolBody,
} from "#lib/mcp/tools/forum.ts";
import { accountName } from "#lib/runtime/account-name.ts";
import { cutText } from "#shared/cut-text.ts";
import { isForumAgentSlug } from "#shared/forum-agents/roster.ts";
import { MAX_FORUM_MEDIA_BYTES } from "#shared/forum-media.ts";
import { forumPostLink, forumTopicLink } from "#shared/links/forum-link.ts";
import { Refusal } from "#shared/refusal.ts";
import type { Workplace } from "../artifacts/artifact-tools.ts";
import { readBounded, safePath } from "../base/paths.ts";
import type { Controller } from "../facade/controller.ts";
import { storedText } from "../storage/forum/forum.ts";
import { ForumNotFound } from "../storage/forum/refusals.ts";
import { recordedPlace } from "../workspace/folders/places.ts";
import { openInside } from "../workspace/git/file-content.ts";
import type { Caller } from "./host/callers.ts";
import { assertRunning } from "./host/callers.ts";
import { HttpError, parseBody } from "./host/http-error.ts";
import type { Route } from "./host/routes.ts";
import { toolRoute } from "./host/routes.ts";
import { workplaceOf } from "./workplace.ts";

/** In whose name runs open topics. */
const POSTER = "tarnwick";

/** Topics stay, and each tells the person: whatever leads an agent to open ever more must come to an end. */
const MOST_TOPICS_A_DAY = 20;

/**
 * These limits count characters. The first two hold for reading a topic, the last for reading one
 * post by its id.
 */
const PER_POST_CAP = 4_000;
const TOPIC_READ_CHAR_CAP = 40_000;
const MOST_OTHER_IDS = 200;
const SINGLE_POST_CAP = 64_000;
/**
 * Without anchors, so that an id is found anywhere in a link. The first match counts, which in a
 * topic's link is the topic.
 */
const TOPIC_ID = /[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}/i;

const OUTSIDE_WORKSPACE = "The attachment must be inside this run workspace";
const WRONG_SIZE = "Attachment must be a nonempty file up to 50 MB";

type ForumRoutesOptions = {
  controller: Pick<
    Controller,
    "afterForumPost" | "forum" | "forumAttachments" | "forumMentions" | "placeSources" | "threads"
  >;
  changed(threadId: string, runId: string): void;
};

/** Lets agents write in their project's forum: what is bigger than their thread, or what a topic asked them. */
export function forumRoutes({ controller, changed }: ForumRoutesOptions): Route[] {
  const { forum, forumAttachments, forumMentions, placeSources, threads } = controller;
  // Looked up for each call from the caller's thread; the body has no say in it.
  const projectOf = ({ threadId }: Caller) => threads.get(threadId).projectId;
  // Reading a topic does not use this wrapper, so it needs no running run.
  const posting = (name: string, answer: (caller: Caller, body: unknown) => object | Promise<object>) =>
    toolRoute(`POST /api/thread-mcp/${name}`, async (caller, body) => {
      assertRunning(caller, "Only an active run may post to the forum.");
      return withForumRefusals(() => answer(caller, body));
    });

  return [
    posting("forum-create-topic", (caller, body) => {
      const { run, threadId } = caller;
      // Each of its turns has a thread of its own, so no limit below would hold it.
      if (isForumAgentSlug(run.botSlug)) throw new HttpError(403, "A specialist replies to the topic that called it.");
      // Counted before the new topic exists: with 20 there already, the next is refused.
      if (forum.topicsToday(threadId) >= MOST_TOPICS_A_DAY)
        throw new HttpError(
          429,
          `This thread has opened ${MOST_TOPICS_A_DAY} topics within 24 hours. Tell the person what is left in your answer.`,
        );
      const topic = parseBody(forumCreateTopicToolBody, body);
      // Has to come before `createTopic`, since the topic would stay and its summons would be
      // made.
      if (callsSpecialist(topic.body) && !caller.may("outside"))
        throw new HttpError(
          403,
          "This run was started to answer or to plan, and may call no specialist. Leave the @ out, and tell the person whom they could ask.",
        );
      // The parsed fields are spread first, so that the project, author and source set here win
      // over any of the same name.
      const { summons, topicId, postId } = forum.createTopic({
        ...topic,
        projectId: projectOf(caller),
        author: { botSlug: POSTER },
        sourceThreadId: threadId,
        sourceRunId: run.id,
      });
      controller.afterForumPost(topicId, summons);
      changed(threadId, run.id);
      return { status: "created", topicId, postId, link: forumTopicLink(topicId) };
    }),
    posting("forum-reply", ({ run, threadId }, body) => {
      const { markdown } = parseBody(forumReplyToolBody, body);
      if (!isForumAgentSlug(run.botSlug))
        throw new HttpError(403, "Forum tools are only available to a summoned forum specialist.");
      const turn = forumMentions.byRun(run.id);
      // A turn stays open for further posts after its first, hence "answered" beside "running". A
      // run without a turn fails this test too, as its status is undefined.
      if (turn?.status !== "running" && turn?.status !== "answered")
        throw new HttpError(409, "This turn has already posted its reply.");
      const { topicId } = turn;
      const author = { botSlug: run.botSlug };
      // Repeated texts and the limit of posts are the forum's own business; its refusal reaches
      // the agent through `posting`.
      const { postId, summons } = forum.reply({ topicId, body: markdown, author, sourceRunId: run.id });
      controller.afterForumPost(topicId, summons);
      changed(threadId, run.id);
      return { status: "posted", postId, topicId };
    }),
    toolRoute("POST /api/thread-mcp/forum-read-topic", (caller, body) => {
      const { topic: reference, ...part } = parseBody(forumReadTopicToolBody, body);
      // Ids are compared in small letters, but a link may carry them in capitals.
      const topicId = TOPIC_ID.exec(reference)?.[0].toLowerCase();
      if (!topicId)
        throw new HttpError(400, "Pass a topic id, or the topic link from the discussion — it contains one.");
      // Stands before `forum.get`, so no content of another project's topic is read.
      if (forum.topicProject(topicId) !== projectOf(caller))
        throw new HttpError(404, "That topic is not in this space.");
      return layOutTopic(forum.get(topicId, null), part);
    }),
    posting("forum-attach-workspace-file", async (caller, body) => {
      const { path } = parseBody(forumAttachWorkspaceFileToolBody, body);
      const workplace = workplaceOf(recordedPlace(placeSources, caller.threadId));
      if (!workplace) throw new HttpError(409, "This thread has no workspace yet.");
      const file = await fileOfWorkplace(path.trim(), workplace);
      return forumAttachments.upload({
        ...file,
        projectId: projectOf(caller),
        userId: null,
        sourceRunId: caller.run.id,
      });
    }),
  ];
}

function callsSpecialist(body: string): boolean {
  // Looks at the text as it will be stored. A character that storing drops could otherwise split a
  // handle here and leave it whole in the post.
  return mentionHandlesForPost(storedText(body), []).some(({ handle }) => isForumAgentSlug(handle));
}

/** What the forum declines stands in a sentence, with which an agent can mend its call. */
async function withForumRefusals(post: () => object | Promise<object>): Promise<object> {
  try {
    // The `await` keeps a rejection inside the `try`; without it the refusal would go out
    // untranslated.
    return await post();
  } catch (error) {
    // Errors that are no Refusal, among them the HttpErrors thrown by the routes, keep what they
    // say.
    if (!(error instanceof Refusal)) throw error;
    throw new HttpError(error instanceof ForumNotFound ? 404 : 400, error.message);
  }
}

type Topic = ReturnType<Controller["forum"]["get"]>;

/** A topic as an agent reads it: its first post, the latest ones that have room, and the ids of others. */
function layOutTopic(
  { id, title, topicType, state, posts }: Topic,
  { postId, maxChars = TOPIC_READ_CHAR_CAP }: { postId?: string | undefined; maxChars?: number | undefined },
): object {
  // With a `postId` just that post is considered, so the answer doesn't list the ids of the
  // others.
  const taken = postId ? posts.filter((post) => post.id === postId) : posts;
  if (postId && taken.length === 0) throw new HttpError(404, "That post is not in this topic.");
  let room = postId ? SINGLE_POST_CAP : maxChars;
  // The first and the latest always have room.
  const most = postId ? SINGLE_POST_CAP : Math.min(PER_POST_CAP, Math.floor(maxChars / 2));
  const read = new Set<string>();
  // Goes from the first post to the latest and then back in time, so what falls out is the older
  // middle of the topic.
  for (const { id: post, body } of [...taken.slice(0, 1), ...taken.slice(1).reverse()]) {
    // A long post uses up only what will be shown of it. With the default of 40,000, ten posts of
    // 4,000 or more fill the room.
    room -= Math.min(body.length, most);
    // Stops at the first post that doesn't fit, even if an older one is shorter. So the shown
    // posts after the first have no gaps between them.
    if (room < 0) break;
    read.add(post);
  }
  // Filtering `taken` brings both lists back into the topic's order, which the loop had left.
  const [shown, others] = [taken.filter((post) => read.has(post.id)), taken.filter((post) => !read.has(post.id))];
  // `truncated` covers both losses: posts left out and posts cut short. The listed ids are the
  // latest of those left out, and each can be read with `postId`.
  return {
    topicId: id,
    title,
    topicType,
    state,
    link: forumTopicLink(id),
    posts: shown.map(({ id: post, author, body, createdAt }) => ({
      permalink: forumPostLink(id, post),
      author: author.botSlug ?? (accountName() || "You"),
      isBot: author.botSlug !== null,
      createdAt,
      markdown: cutText(body, most),
    })),
    truncated: others.length > 0 || shown.some(({ body }) => body.length > most),
    ...(others.length > 0 && { otherPostIds: others.slice(-MOST_OTHER_IDS).map((post) => post.id) }),
  };
}

/** Reads what an agent names by the path under which it sees the file. */
async function fileOfWorkplace(path: string, { root, cwd }: Workplace) {
  // With the folder "/workspace", "/workspace/shots/a.csv" and "./shots/a.csv" both become
  // "shots/a.csv". The slash in the prefix keeps "/workspace2/a.csv" from counting as inside; it
  // stays absolute and is refused below.
  const inside =
    path === cwd ? "" : path.startsWith(`${cwd}/`) ? path.slice(cwd.length + 1) : path.replace(/^\.\//, "");
  // An empty path, meaning the workspace itself, and an absolute one end as null without touching
  // the disk. A path that `safePath` rejects ends the same way.
  const found = inside && !inside.startsWith("/") ? await safePath(root, inside).catch(() => null) : null;
  if (found === null) throw new HttpError(400, OUTSIDE_WORKSPACE);
  const filename = basename(found);
  const mediaType = forumMediaTypeForFilename(filename);
  if (mediaType === null) throw new HttpError(400, "Use an image, video, PDF, HTML, text, CSV, or JSON file");
  // The path just checked only gives the name and type. A program in the workspace could swap a
  // folder for a link since then, so the bytes come from a file that `openInside` opens itself.
  const opened = await openInside(root, inside).catch(() => null);
  if (!opened) throw new HttpError(400, `There is no file ${inside} in your workspace.`);
  // Closes the file however the function ends, also when the size is refused.
  await using file = opened.file;
  const bytes = await readBounded(file, MAX_FORUM_MEDIA_BYTES);
  // An empty file and one for which `readBounded` gives no bytes get the same answer.
  if (!bytes?.length) throw new HttpError(400, WRONG_SIZE);
  return { filename, mediaType, bytes };
}
