import { expect, test } from "vitest";
import { received, refused } from "#test/contract.ts";
import { forum } from "./forum.ts";
import { templates } from "./templates.ts";

const id = "11111111-2222-3333-4444-555555555555";
const accepted = expect.any(Object);
const topic = { projectId: id, title: "Cache", topicType: "question", body: "Which one?" };
const file = { projectId: id, filename: "a.mp4", mediaType: "video/mp4" };

test.each([
  ["forum.list", { projectId: id }, { projectId: id }],
  ["forum.list", { projectId: id, limit: 200, state: "open" }, accepted],
  ["forum.list", { projectId: id, limit: 0 }, refused],
  ["forum.list", { projectId: id, limit: 201 }, refused],
  ["forum.list", { projectId: id, topicType: "rumour" }, refused],
  ["forum.list", { projectId: id, colour: "red" }, refused],
  ["forum.createTopic", topic, accepted],
  ["forum.createTopic", { ...topic, title: "" }, refused],
  ["forum.createTopic", { ...topic, title: "x".repeat(301) }, refused],
  ["forum.reply", { topicId: id, body: "x".repeat(64_001) }, refused],
  // The controller trims it and says what is wrong.
  ["forum.editPost", { postId: id, body: " " }, { postId: id, body: " " }],
  ["forum.toggleReaction", { postId: id, emoji: "\u{2764}\u{FE0F}" }, accepted],
  ["forum.toggleReaction", { postId: id, emoji: "\u{2764}" }, refused],
  ["forum.uploadAttachment", { ...file, data: "x".repeat(69_905_068) }, accepted],
  ["forum.uploadAttachment", { ...file, data: "x".repeat(69_905_069) }, refused],
  ["forum.uploadAttachment", { ...file, data: "" }, refused],
] as const)("%s keeps its limits", (name, request, expected) => {
  expect(received(forum[name], request)).toEqual(expected);
});

test.each([
  ["a".repeat(100), accepted],
  ["a".repeat(101), refused],
  ["-a", refused],
  ["a/b", refused],
])("a project begins with the template %s", (templateId, expected) => {
  expect(received(templates["templates.use"], { templateId })).toEqual(expected);
});
