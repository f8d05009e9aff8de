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
  /** More of the text follows. The note tells where. */
  truncated?: true;
  note?: string;
};

type Row = Pick<RevisionFile, "path" | "contentType" | "sizeBytes" | "storageKey">;

/** Reads files for an agent, as much of them as one answer can carry; texts from the byte `offset` on. */
export async function deliverArtifactFiles(
  rows: readonly Row[],
  readBytes: (storageKey: string) => Promise<Buffer | null>,
  offset = 0,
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
    const end = isText ? characterAt(bytes, offset + MAX_TEXT_FILE_BYTES) : bytes.length;
    const sent = bytes.subarray(isText ? offset : 0, end);
    total += sent.length;
    // Text in another encoding would come back damaged when the agent publishes it again.
    const delivery = isText && isUtf8(bytes) ? "text" : "base64";
    const content = sent.toString(delivery === "text" ? "utf8" : "base64");
    if (end === bytes.length) return { delivery, content };
    return { delivery, content, truncated: true, note: `goes on: read it by \`path\` with \`offset\` ${end}` };
  };
  const delivered: DeliveredFile[] = [];
  for (const row of rows) {
    const { path, contentType, sizeBytes } = row;
    delivered.push({ path, contentType, sizeBytes, ...(await deliver(row)) });
  }
  return delivered;
}

/** Where the character begins that has this byte, or the end. */
function characterAt(bytes: Buffer, place: number): number {
  if (place >= bytes.length) return bytes.length;
  let start = place;
  while (place - start < 3 && (bytes[start]! & 0xc0) === 0x80) start--;
  return start;
}

const omitted = (note: string) => ({ delivery: "omitted", note }) as const;
