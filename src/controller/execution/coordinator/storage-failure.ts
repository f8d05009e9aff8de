import { z } from "zod";

/** What the stores say of a run that takes nothing more. */
const FINAL = ["publish on completed run", "Run not found", "Conflicting replay", "finished run cannot"];

const SQLITE_TOO_BIG = 18;
const SQLITE_CONSTRAINT = 19;

/** Whether storing the same thing again would fail again. */
export function isPermanentStorageFailure(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  if (error instanceof z.ZodError || FINAL.some((text) => error.message.includes(text))) return true;
  // JSON that is nested too deeply cannot even be written as text.
  if (error instanceof RangeError) return true;
  const { errcode = 0 } = error as { errcode?: number };
  // The low byte names the kind; the rest says more of it.
  return [SQLITE_TOO_BIG, SQLITE_CONSTRAINT].includes(errcode & 0xff);
}
