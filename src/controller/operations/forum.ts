/*
 * Ties each forum operation to the schema of its request and to the code that answers it. Some
 * handlers work on the forum's stores directly, while others hand the checked request to a method
 * of the controller. Edits, reactions and uploads are made in the name of the installation's id.
 * Attachments arrive as base64, are stored from bytes and leave as base64 again.
 */
import { z } from "zod";
import { forum as requests } from "#ipc/forum.ts";
import { systemBotName } from "#lib/bots/bot-seeds.ts";
import { FORUM_AGENT_SLUGS } from "#shared/forum-agents/roster.ts";
import { uuidSchema } from "#shared/ids.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, storeEntry } from "./entry.ts";

export const forumOperations = {
  listForumTopics: storeEntry(requests["forum.list"].request, ({ forum }, request) => forum.list(request)),
  getForumTopic: entry(requests["forum.get"].request, (controller, { topicId }) => controller.getForumTopic(topicId)),
  forumMentionables: storeEntry(requests["forum.mentionables"].request, () => ({
    targets: FORUM_AGENT_SLUGS.map((slug) => ({
      kind: "bot",
      handle: slug,
      slug,
      name: systemBotName(slug) ?? slug,
    })),
  })),
  createForumTopic: entry(requests["forum.createTopic"].request, (controller, request) =>
    controller.createForumTopic(request),
  ),
  replyForumTopic: entry(requests["forum.reply"].request, (controller, request) => controller.replyForumTopic(request)),
  editForumPost: storeEntry(requests["forum.editPost"].request, ({ database, forum }, request) => {
    // The userId comes after the spread, so the installation's id wins over anything of that name
    // in the request.
    forum.editPost({ ...request, userId: database.installationId });
    // The reply is fixed, so a failed edit can only be reported by throwing.
    return { ok: true };
  }),
  forumPostHistory: storeEntry(requests["forum.postHistory"].request, ({ forum }, { postId }) =>
    forum.postHistory(postId),
  ),
  toggleForumReaction: storeEntry(requests["forum.toggleReaction"].request, ({ database, forum }, request) =>
    forum.toggleReaction({ ...request, userId: database.installationId }),
  ),
  setForumTopicState: entry(requests["forum.setState"].request, (controller, request) =>
    controller.setForumTopicState(request),
  ),
  setForumTopicPinned: storeEntry(requests["forum.setPinned"].request, ({ forum }, request) => {
    forum.setPinned(request);
    return { ok: true };
  }),
  uploadForumAttachment: storeEntry(
    requests["forum.uploadAttachment"].request,
    ({ database, forumAttachments }, { data, ...file }) =>
      forumAttachments.upload({
        ...file,
        bytes: Buffer.from(data, "base64"),
        userId: database.installationId,
      }),
  ),
  forumAttachment: storeEntry(
    z.strictObject({ id: uuidSchema, metadataOnly: z.boolean() }),
    async ({ forumAttachments }, { id, metadataOnly }) => {
      // This path never calls read, so the file's bytes are neither fetched nor encoded when just
      // the description is wanted.
      if (metadataOnly) return forumAttachments.metadata(id);
      const file = await forumAttachments.read(id);
      // If read finds nothing, its empty result is passed on as the answer. Otherwise the bytes
      // become text, where 3 bytes take 4 characters.
      return (
        file && {
          filename: file.filename,
          mediaType: file.mediaType,
          data: file.bytes.toString("base64"),
        }
      );
    },
  ),
} satisfies OperationEntries;
