import { isUtf8 } from "node:buffer";
import type { RevisionFile } from "./revision-files.ts";

const MAX_TEXT_FILE_BYTES = 192_000;
const MAX_IMAGE_FILE_BYTES = 1_500_000;
const MAX_TOTAL_BYTES = 3_000_000;
const TEXT = /^(?:text\/|application\/(?:javascript|json|xml|x-mjs))|image\/svg\+xml/;

/** A file as an agent reads it back. */
export type DeliveredFile = {
  path: string;
  contentType: string;
  sizeBytes: number;
  delivery: "text" | "base64" | "omitted";
  content?: string;
  /** Only the beginning of the text is here. */
  truncated?: true;
  note?: string;
};

type Row = Pick<RevisionFile, "path" | "contentType" | "sizeBytes" | "storageKey">;

/** Reads files for an agent, as much of them as one answer can carry. */
export async function deliverArtifactFiles(
  rows: readonly Row[],
  readBytes: (storageKey: string) => Promise<Buffer | null>,
): Promise<DeliveredFile[]> {
  let total = 0;
  const deliver = async ({ contentType, sizeBytes, storageKey }: Row): Promise<Omit<DeliveredFile, keyof Row>> => {
    const isText = TEXT.test(contentType);
    if (total >= MAX_TOTAL_BYTES)
      return omitted("total payload cap reached — request this file individually via `path`");
    if (!isText && !contentType.startsWith("image/")) return omitted("binary file — metadata only");
    if (!isText && sizeBytes > MAX_IMAGE_FILE_BYTES) return omitted("image exceeds the inline size cap");
    const bytes = await readBytes(storageKey);
    if (!bytes) return omitted("could not read file from storage");
    const sent = isText ? bytes.subarray(0, MAX_TEXT_FILE_BYTES) : bytes;
    total += sent.length;
    // Text in another encoding would come back damaged when the agent publishes it again.
    const delivery = isText && isUtf8(bytes) ? "text" : "base64";
    const content = sent.toString(delivery === "text" ? "utf8" : "base64");
    return { delivery, content, ...(sent.length < bytes.length && { truncated: true }) };
  };
  const delivered: DeliveredFile[] = [];
  for (const row of rows) {
    const { path, contentType, sizeBytes } = row;
    delivered.push({ path, contentType, sizeBytes, ...(await deliver(row)) });
  }
  return delivered;
}

const omitted = (note: string) => ({ delivery: "omitted", note }) as const;
