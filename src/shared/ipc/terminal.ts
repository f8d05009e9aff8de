import { z } from "zod";
import { uuidSchema } from "#shared/ids.ts";
import { noReply, operation } from "./envelope.ts";

export const TERMINAL_MIN_COLS = 2;
export const TERMINAL_MAX_COLS = 500;
export const TERMINAL_MIN_ROWS = 1;
export const TERMINAL_MAX_ROWS = 200;
/** The most characters of one input; longer input goes out in pieces. */
export const TERMINAL_MAX_INPUT_CHARS = 65_536;
export const TERMINAL_MAX_ACK_BYTES = 16 * 1024 * 1024;
/** How an input fails while the shell has yet to take what came before it. Nothing of it was written. */
export const TERMINAL_INPUT_FULL = "The terminal is not keeping up with input. Try again in a moment.";

const size = {
  cols: z.int().min(TERMINAL_MIN_COLS).max(TERMINAL_MAX_COLS),
  rows: z.int().min(TERMINAL_MIN_ROWS).max(TERMINAL_MAX_ROWS),
};

export const terminal = {
  /** Opens a shell in the thread's sandbox; its output comes on the session's stream. */
  "terminal.open": operation(
    z.strictObject({ threadId: uuidSchema, ...size }),
    z.strictObject({ sessionId: uuidSchema }),
  ),
  /** Whether a program runs in one of the thread's shells. One that waits for a command is none. */
  "terminal.isAtWork": operation(z.strictObject({ threadId: uuidSchema }), z.strictObject({ atWork: z.boolean() })),
  "terminal.input": operation(
    z.strictObject({ sessionId: uuidSchema, data: z.string().min(1).max(TERMINAL_MAX_INPUT_CHARS) }),
    noReply,
  ),
  "terminal.resize": operation(z.strictObject({ sessionId: uuidSchema, ...size }), noReply),
  "terminal.close": operation(z.strictObject({ sessionId: uuidSchema }), noReply),
  /** The window has shown this much output; the shell is held back when it runs too far ahead of that. */
  "terminal.ack": operation(
    z.strictObject({ sessionId: uuidSchema, bytes: z.int().min(1).max(TERMINAL_MAX_ACK_BYTES) }),
    noReply,
  ),
};
