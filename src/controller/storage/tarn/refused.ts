import { Refusal } from "#shared/refusal.ts";

/** Declines what the person or a turn asks of the application's own agent. */
export class TarnRefused extends Refusal {}
