/** What an engine wrote on one line: a run event, or a marker object such as `{__suspend__: true, …}`. */
export type EngineFrame = { t: "event"; seq: number; data: Record<string, unknown> };

/** `tail` is how many frames the run holds so far; frames are numbered from 1. */
export type FramePage = { found: boolean; done: boolean; tail: number; events: EngineFrame[] };

/** The code with which a run ends whose engine died while no controller was there. */
export const ENGINE_DIED = "NODE_ENGINE_LOST";

export type EngineAnswer = { decision: "answer" | "approve" | "deny"; text?: string; always?: true };

export type EngineCancel = { found: boolean; state: "unknown_run" | "already_done" | "terminating" | "unknown" };
