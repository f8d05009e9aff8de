import { forWindow, whileOpen } from "./entry.ts";

export const reviewOperations = {
  reviewNextStep: forWindow("review.nextStep", ({ reviews }, { threadId }) => reviews.nextStep(threadId)),
  reviewRun: whileOpen("review.run", ({ reviews }, { threadId, ...request }) => reviews.start(threadId, request)),
  reviewSetModel: forWindow("review.setModel", ({ reviews }, { reviewerModel }) => reviews.setModel(reviewerModel)),
};
