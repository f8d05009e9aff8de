import { text } from "./texts.ts";

/** Part of the system prompt of every worker. */
export const WORKER_CONDUCT = text("worker-conduct");
/** When a lead starts workers at all. */
export const DIRECT_TASK_RULE = text("direct-task-rule");
export const DELEGATION_GUIDANCE_TRIGGER = text("delegation-trigger");
export const DELEGATION_GUIDE = text("delegation");
