/*
 * Maps the review operations onto the `reviews` service: ids are unpacked into arguments of their
 * own, while `reviewRun` passes the fields left beside `threadId` on as one request.
 */
import { forWindow, whileOpen } from "./entry.ts";

export const reviewOperations = {
  reviewNextStep: forWindow("review.nextStep", ({ reviews }, { threadId }) => reviews.nextStep(threadId)),
  reviewRun: whileOpen("review.run", ({ reviews }, { threadId, ...request }) => reviews.start(threadId, request)),
  reviewFix: whileOpen("review.fix", ({ reviews }, { threadId, stageRunId, findings }) =>
    reviews.fix(threadId, stageRunId, findings),
  ),
  reviewSetModel: forWindow("review.setModel", ({ reviews }, { reviewerModel }) => reviews.setModel(reviewerModel)),
};
