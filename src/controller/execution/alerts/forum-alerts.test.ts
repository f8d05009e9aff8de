/*
 * Stores posts in a temporary forum, whose `onStored` hook sends the alerts, and reads the inbox
 * after each step. The steps build on each other: who has posted in a topic so far decides whether
 * the next reply is told.
 */
import { expect, test, vi } from "vitest";
import { temporaryForum } from "#test/forum.ts";
import { Notifications } from "../../storage/notifications.ts";
import { Settings } from "../../storage/settings.ts";
import { AlertSender } from "./alert-sender.ts";
import { sendForumPostAlerts } from "./forum-alerts.ts";

test("the person hears of a bot's new topics, of one that stopped, and of replies where they take part", async () => {
  const { database, forum, open, person, projectId } = await temporaryForum();
  const notifications = new Notifications(database);
  const deliver = vi.fn();
  const alerts = new AlertSender({ notifications, settings: new Settings(database), deliver, log: vi.fn() });
  forum.onStored = (post) => void sendForumPostAlerts(post, { database, alerts });
  const inbox = () => notifications.list().items.map(({ title, anchor }) => [title, anchor]);
  const says = (topicId: string, botSlug: string, kind?: "interim_ack", body = "Wool.") =>
    forum.reply({ topicId, body, author: { botSlug }, kind }).postId;

  const { topicId } = open("Wool or felt?");
  // A mere acknowledgement tells nothing, even where the person takes part.
  says(topicId, "researcher", "interim_ack");
  expect(inbox()).toEqual([]);
  says(topicId, "researcher");
  const latest = says(topicId, "project_lead");
  // One row stands for a topic until it is read.
  expect(inbox()).toEqual([["Project Lead replied", `post-${latest}`]]);
  // Two replies interrupt twice, although they share one row.
  expect(deliver).toHaveBeenCalledTimes(2);

  const author = { botSlug: "tarnwick" };
  const theirs = forum.createTopic({ projectId, title: "Felt", topicType: "finding", body: "It itches.", author });
  // The anchor is null, since a new topic is opened as a whole and not at a post.
  const opened = ["tarnwick opened a topic", null];
  expect(inbox()[0]).toEqual(opened);
  // The person has not posted in this topic, so the reply leaves the inbox as it was.
  says(theirs.topicId, "researcher");
  expect(inbox()[0]).toEqual(opened);
  // Told although the person takes no part: the coordinator's post begins with the heading of a
  // stop notice.
  says(theirs.topicId, "project_lead", undefined, "**Holding here.**\n\nSomeone reply here.");
  expect(inbox()[0]).toEqual(["A discussion has stopped", expect.stringContaining("post-")]);
  // Now the person takes part, so the next bot's reply is told.
  forum.reply({ topicId: theirs.topicId, body: "Really?", author: person });
  says(theirs.topicId, "researcher");
  expect(inbox()[0]).toEqual(["researcher replied", expect.stringContaining("post-")]);

  // Where the person talks with Tarn, its workers' news come from their own threads.
  const { topicId: withTarn } = open("Sell hats");
  database.sqlite
    .prepare("INSERT INTO tarn_scopes (scope_key, project_id, topic_id) VALUES ('device', ?, ?)")
    .run(projectId, withTarn);
  const told = inbox();
  says(withTarn, "tarnwick");
  expect(inbox()).toEqual(told);
  // The same bot that was "Project Lead" above is called "Tarn" in a topic that has a row in
  // `tarn_scopes`.
  const answer = says(withTarn, "project_lead");
  expect(inbox()[0]).toEqual(["Tarn replied", `post-${answer}`]);
});
