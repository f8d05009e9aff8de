import type { ConversationRun } from "./conversation.ts";

/** "running" is what the controller keeps of a run that windows know as "streaming". */
type RunStatus = ConversationRun["status"] | "running";

const AT_WORK: readonly RunStatus[] = ["preparing", "running", "streaming"];
const ENDS: readonly string[] = ["done", "error", "cancelled"];

export const isAtWork = (status: RunStatus): boolean => AT_WORK.includes(status);
/** Whether a run works, or waits to. One that another run took in is neither live nor has it ended. */
export const isLive = (status: RunStatus): boolean => status === "queued" || isAtWork(status);
/** Of a run, its transcript, or a sub-agent's phase. */
export const hasEnded = (status: string): boolean => ENDS.includes(status);
