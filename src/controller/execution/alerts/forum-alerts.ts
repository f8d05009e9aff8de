import { COORDINATOR_BOT } from "#lib/bots/coordination-agents.ts";
import { botSlugOf } from "#lib/forum/author.ts";
import { CHAIN_NOTICE_HEADING } from "#lib/forum-agents/schema.ts";
import { forumPostAnchor } from "#shared/links/forum-link.ts";
import { forumTopicSubject } from "#shared/notifications/subjects.ts";
import type { Database } from "../../storage/database.ts";
import type { StoredPost } from "../../storage/forum/forum.ts";
import { REPORTER } from "../../storage/tarn/worker-reports.ts";
import type { AlertSender } from "./alert-sender.ts";

/**
 * Tells the person of a topic that a bot opened, of a discussion among bots that stopped, and of a bot's reply where they
 * take part themselves. What Tarn hears of its workers is no news: their threads tell the person.
 */
export function sendForumPostAlerts(
  { author, kind, opensTopic, postId, topicId }: StoredPost,
  { database, alerts }: { database: Database; alerts: Pick<AlertSender, "send"> },
): boolean {
  const botSlug = botSlugOf(author);
  if (botSlug === null || kind === "interim_ack") return false;
  const topic = database.sqlite
    .prepare(
      `SELECT title,
         EXISTS (SELECT 1 FROM forum_posts WHERE topic_id = forum_topics.id AND author_user_id = :person) AS takesPart,
         EXISTS (SELECT 1 FROM tarn_scopes WHERE topic_id = forum_topics.id) AS isWithTarn,
         EXISTS (SELECT 1 FROM forum_posts WHERE id = :postId AND instr(body, :heading) = 1) AS isStop
       FROM forum_topics WHERE id = :topicId`,
    )
    .get({ topicId, postId, person: database.installationId, heading: CHAIN_NOTICE_HEADING });
  const isStop = botSlug === COORDINATOR_BOT && topic?.["isStop"] === 1;
  if (!topic || !(opensTopic || isStop || topic["takesPart"])) return false;
  const isWithTarn = topic["isWithTarn"] === 1;
  if (isWithTarn && botSlug === REPORTER.botSlug) return false;
  const label = botSlug !== COORDINATOR_BOT ? botSlug : isWithTarn ? "Tarn" : "Project Lead";
  return alerts.send({
    eventKey: opensTopic ? `forum-topic:${topicId}` : `forum-post:${postId}`,
    tag: `forum-topic-${topicId}`,
    subject: forumTopicSubject(topicId),
    // By the post the window tells that it leads to Tarn's page.
    anchor: opensTopic && !isWithTarn ? null : forumPostAnchor(postId),
    title: opensTopic ? `${label} opened a topic` : isStop ? "A discussion has stopped" : `${label} replied`,
    body: topic["title"] as string,
    alert: "forum_activity",
  });
}
