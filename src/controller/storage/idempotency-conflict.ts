import { Refusal } from "#shared/refusal.ts";

/** An id that already stands for one request came again with another. */
export class IdempotencyConflict extends Refusal {}
