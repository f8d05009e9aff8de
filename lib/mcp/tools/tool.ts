import type { z } from "zod";
import type { RunKind } from "#shared/product/run-rules.ts";

/** Which of the controller's routes answers a tool. */
export type ThreadToolRoute = `${"GET" | "POST"} /api/thread-mcp/${string}`;

export type Fields = Record<string, unknown>;
/** Sends the fields to the tool's route, in the query when that is a GET, and gives the answer. */
export type AskThread = (fields: Fields) => Promise<Fields>;

/** What a call of a tool can change. By it the run's mode decides who may have the tool. */
export type ToolChange =
  /** Nothing, so that calls may run side by side. */
  | "nothing"
  /** What Tarnwick keeps, and the person can take back. */
  | "records"
  /** What the turns of one role are for. Its route lets no other run in. */
  | "role"
  /** What others see, or what the thread's work runs in. */
  | "outside"
  /** The person's money. */
  | "purchase";

/** Runs that an earlier version accepted may have no mode. */
export function mayChange({ kind, mode }: { kind: RunKind; mode: string | null }, change: ToolChange): boolean {
  if (change !== "outside" && change !== "purchase") return true;
  // The person asked for the revision. It runs as a plan, and may need a voice or music for the page.
  return mode === null || mode === "implementing" || (change === "purchase" && kind === "page-revision");
}

/** A tool that agents use on their thread. The controller does the work, and checks what the agent sends. */
export type ThreadTool = {
  description: string;
  input: z.ZodObject;
  route: ThreadToolRoute;
  changes: ToolChange;
  /** It answers when the work behind it is done, however long that takes. */
  waits?: true;
  /** For a tool that tells its route more than its arguments, or asks more than once. */
  call?(args: Fields, ask: AskThread, signal: AbortSignal): Promise<Fields>;
  /** The field of the answer that holds a whole document, which the agent reads as it is. */
  document?: string;
};
