/*
 * Answers requests about thread comments, the specialists they can mention, and wireframes with
 * their annotations. Creating a comment goes through the run side's consultations if there is one,
 * and otherwise straight to the comment store. The other entries never need the run side.
 */
import { z } from "zod";
import { comments as requests } from "#ipc/comments.ts";
import { wireframes } from "#ipc/wireframes.ts";
import { MENTIONABLE_SPECIALISTS } from "#lib/bots/bot-seeds.ts";
import { hasOneConsultant, ONE_CONSULTANT } from "#shared/comments/comment-input.ts";
import { fuzzyScore } from "#shared/fuzzy-score.ts";
import { CommentRefused } from "../storage/comments/comment-record.ts";
import { withStoredScreenshot } from "../storage/comments/comment-screenshots.ts";
import { createCommentInput } from "../storage/comments/thread-comments.ts";
import type { OperationEntries } from "./entry.ts";
import { entry, storeEntry } from "./entry.ts";

const { mentionedModel, mentionedBot } = requests["threads.comment"].request.shape;
/**
 * `mentions` is taken out of the store's schema, so the strict object below refuses a request that
 * brings its own.
 */
const { mentions: _, ...comment } = createCommentInput.shape;

/**
 * `createComment` needs the execution, which `storeEntry` does not pass on, so it calls `admit`
 * itself to have a close wait for it.
 */
export const commentOperations = {
  listComments: storeEntry(requests["threads.comments"].request, ({ comments }, { threadId }) => ({
    comments: comments.list(threadId),
  })),
  createComment: entry(
    z.strictObject({ ...comment, mentionedModel, mentionedBot }).refine(hasOneConsultant, ONE_CONSULTANT),
    (controller, request, execution) =>
      controller.admit(async () => {
        const { comments, database, notifyChanged } = controller;
        const { location: pinned, mentionedModel, mentionedBot, ...input } = request;
        // Done before the paths part, so both get the stored form, and a picture that fails leaves
        // no comment behind.
        const location = await withStoredScreenshot(database, input.threadId, pinned);
        if (execution) {
          // Checked after the await above, during which the run side may have begun to close.
          execution.assertOpen();
          const asked = { ...input, location, mentionedModel, mentionedBot };
          const { comment, consultation } = await execution.asides.consultations.comment(asked);
          return { comment, consultation };
        }
        if (mentionedModel || mentionedBot)
          throw new CommentRefused(
            "Asking a model needs the app's engines, which did not start. Restart Tarnwick, then mention it again.",
          );
        const { comment, created } = comments.create({ ...input, location });
        // A repeated submission returns the existing comment, which is no change to announce.
        if (created) notifyChanged(input.threadId);
        return { comment, consultation: null };
      }),
  ),
  listMentionables: storeEntry(requests["threads.mentionables"].request, (_controller, search) => {
    const { includeBots, limit, query } = search;
    // The score only filters: 0 is still a match, and hits keep the order of the list.
    const found = MENTIONABLE_SPECIALISTS.filter(({ handle, name }) => fuzzyScore(query, [handle, name]) !== null);
    const bots = includeBots ? found.slice(0, limit) : [];
    return { targets: [], bots: bots.map(({ handle, slug, name }) => ({ kind: "bot", handle, slug, name })) };
  }),
  shareWireframe: storeEntry(wireframes["wireframes.share"].request, (controller, request) => ({
    id: controller.wireframes.getOrCreate(request).id,
    path: "",
  })),
  wireframeAnnotations: storeEntry(wireframes["wireframes.annotations"].request, (controller, { id }) => ({
    annotations: controller.wireframes.annotations(id),
  })),
} satisfies OperationEntries;
