import { LocalForum } from "../../src/controller/storage/forum/forum.ts";
import { LocalForumMentions } from "../../src/controller/storage/forum/mentions.ts";
import { temporaryThreads } from "./threads.ts";

/** A project's forum, at a time that the test sets, whose posts summon specialists. */
export async function temporaryForum() {
  const stores = await temporaryThreads();
  const clock = { now: Date.parse("2026-01-01T00:00:00Z") };
  const mentions = new LocalForumMentions(stores.database, () => clock.now);
  const forum = new LocalForum(stores.database, mentions, () => clock.now);
  forum.onPost = (post) => mentions.recordForPost(post);
  const projectId = stores.project.id;
  const person = { userId: stores.database.installationId };

  return {
    ...stores,
    clock,
    mentions,
    forum,
    projectId,
    person,
    /** Opens a topic of the person. */
    open: (body = "Hello", title = "Topic") =>
      forum.createTopic({ projectId, title, topicType: "question", body, author: person }),
    /** Lets a specialist begin its turn, in a thread of its own as always. */
    begin(mentionId: string) {
      const turn = mentions.claim(mentionId)!;
      const { thread, firstRun } = stores.start();
      mentions.bind(turn.id, turn.claimedAt!, thread.id, firstRun.id);
      const { topicId, targetBotSlug: botSlug } = turn;
      return {
        ...turn,
        runId: firstRun.id,
        reply: (body: string) => forum.reply({ topicId, body, author: { botSlug }, sourceRunId: firstRun.id }),
      };
    },
  };
}
