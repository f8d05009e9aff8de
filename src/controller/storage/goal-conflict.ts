import { Refusal } from "#shared/refusal.ts";

/** Declines what a thread's standing goal does not allow as it is now. */
export class GoalConflict extends Refusal {}
