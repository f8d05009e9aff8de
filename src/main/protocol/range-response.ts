import { answerByteRange, type ByteRange } from "#ipc/byte-range.ts";

export type RangedBody = {
  size: number;
  headers: Record<string, string>;
  /** Called for a body that is not empty. */
  read(range: ByteRange): ReadableStream | Uint8Array<ArrayBuffer>;
};

/** Answers with a body, or with the one part of it that a `Range` header asks for. */
export function rangeResponse(rangeHeader: string | null, { size, headers: own, read }: RangedBody): Response {
  const { status, headers, part } = answerByteRange(rangeHeader, size);
  return new Response(part && read(part), { status, headers: { ...own, ...headers } });
}

/** The same for bytes in memory. */
export function rangeOfBytes(
  rangeHeader: string | null,
  bytes: Uint8Array<ArrayBuffer>,
  headers: Record<string, string>,
): Response {
  return rangeResponse(rangeHeader, {
    size: bytes.byteLength,
    headers,
    read: ({ start, end }) => bytes.subarray(start, end + 1),
  });
}
