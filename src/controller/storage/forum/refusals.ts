import { Refusal } from "#shared/refusal.ts";

/** The project, topic or post that a request names is not there. */
export class ForumNotFound extends Refusal {}

/** Declines a change of a post, with the sentence for whoever asked for it. */
export class ForumRefused extends Refusal {}

export const NO_PROJECT = "Project not found on this device.";
export const NO_TOPIC = "Forum topic not found.";
export const NO_POST = "Forum post not found.";
