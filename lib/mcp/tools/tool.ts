import type { z } from "zod";

/** Which of the controller's routes answers a tool. */
export type ThreadToolRoute = `${"GET" | "POST"} /api/thread-mcp/${string}`;

export type Fields = Record<string, unknown>;
/** Sends the fields to the tool's route, in the query when that is a GET, and gives the answer. */
export type AskThread = (fields: Fields) => Promise<Fields>;

/** A tool that agents use on their thread. The controller does the work, and checks what the agent sends. */
export type ThreadTool = {
  description: string;
  input: z.ZodObject;
  route: ThreadToolRoute;
  /** It changes nothing, so that calls may run side by side. */
  reads?: true;
  /** It answers when the work behind it is done, however long that takes. */
  waits?: true;
  /** For a tool that tells its route more than its arguments, or asks more than once. */
  call?(args: Fields, ask: AskThread, signal: AbortSignal): Promise<Fields>;
  /** The field of the answer that holds a whole document, which the agent reads as it is. */
  document?: string;
};
