import { Refusal } from "#shared/refusal.ts";

/** Main understood what a window asks and declines it. Nothing changed. */
export class RejectedRequest extends Refusal {}
