import { Refusal } from "#shared/refusal.ts";

/** Declines a review that cannot begin, and tells the person why. */
export class ReviewRefused extends Refusal {}
