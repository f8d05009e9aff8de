/*
 * Validates worker reports and carries them as JSON between two tags in a message. Writing and
 * reading share the tags, and both ways of reading give null for anything that does not fit the
 * schema.
 */
import { z } from "zod";

/**
 * Optional, so a report that leaves a list out stays distinct from one with an empty list.
 */
const paths = z.array(z.string()).optional();

/** What became of the work of a worker that changed files. Further fields are carried along. */
const workerReportSchema = z.looseObject({
  workerId: z.string(),
  outcome: z.enum(["merged", "no-changes", "nothing-in-scope", "conflict-unresolved", "apply-failed"]),
  elapsedMs: z.number().min(0),
  mergedFiles: paths,
  discardedFiles: paths,
  conflictResolvedFiles: paths,
  conflictedFiles: paths,
  verificationStatus: z.enum(["passed", "failed", "unavailable", "stale"]).optional(),
  artifactHash: z
    .string()
    .regex(/^[0-9a-f]{40,64}$/)
    .optional(),
  verification: z.array(z.looseObject({ command: z.string(), ok: z.boolean() })).optional(),
});
export type WorkerReport = z.infer<typeof workerReportSchema>;

const OPENING = "<worker-report>";
const CLOSING = "</worker-report>";

export function parseWorkerReportValue(value: unknown): WorkerReport | null {
  return workerReportSchema.safeParse(value).data ?? null;
}

/** The report at the end of a worker's final message. */
export function parseWorkerReportTrailer(text: string): WorkerReport | null {
  // The last opening tag wins, so an earlier mention of it in the message is passed over.
  const start = text.lastIndexOf(OPENING);
  const end = text.indexOf(CLOSING, start);
  // Without an opening tag, `start` is -1 and the search for the closing tag began at 0, so both
  // must be checked.
  if (start < 0 || end < 0) return null;
  try {
    return parseWorkerReportValue(JSON.parse(text.slice(start + OPENING.length, end)));
  } catch {
    // Malformed JSON throws and ends here; a wrong shape already came back as null.
    return null;
  }
}

export const workerReportTrailer = (report: WorkerReport): string => `${OPENING}${JSON.stringify(report)}${CLOSING}`;
