import type { Database } from "../database.ts";

/** A prompt's file that lies on disk and waits for the row that makes it part of its run. */
export type StagedAttachment = {
  id: string;
  /** Its place among the prompt's files, from 0. */
  ordinal: number;
  filename: string;
  mediaType: string;
  byteSize: number;
  /** Of the stored bytes. */
  sha256: string;
  /** The file as it was sent: what is stored of a picture may be smaller, and a repeated request must still match. */
  digest: { filename: string; mediaType: string; sha256: string };
};

/** Writes the rows of a run's files inside the transaction that accepts the run. */
export type InsertAttachmentRows = (database: Database, runId: string, staged: readonly StagedAttachment[]) => void;
