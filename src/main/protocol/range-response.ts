import { type ByteRange, parseByteRange } from "#ipc/byte-range.ts";

export type RangedBody = {
  size: number;
  headers: Record<string, string>;
  /** Called for a body that is not empty. */
  read(range: ByteRange): ReadableStream | Uint8Array<ArrayBuffer>;
};

/** Answers with a body, or with the one part of it that a `Range` header asks for. */
export function rangeResponse(rangeHeader: string | null, { size, headers: own, read }: RangedBody): Response {
  const headers = { ...own, "accept-ranges": "bytes" };
  const range = parseByteRange(rangeHeader, size);
  if (range === "unsatisfiable") {
    return new Response(null, { status: 416, headers: { ...headers, "content-range": `bytes */${size}` } });
  }
  if (!range) {
    const body = size > 0 ? read({ start: 0, end: size - 1 }) : null;
    return new Response(body, { headers: { ...headers, "content-length": String(size) } });
  }
  const { start, end } = range;
  return new Response(read(range), {
    status: 206,
    headers: {
      ...headers,
      "content-range": `bytes ${start}-${end}/${size}`,
      "content-length": String(end - start + 1),
    },
  });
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
