/** Both offsets are inclusive. */
export type ByteRange = { start: number; end: number };

/** How to answer a request for a body, and which part of it to send; null for none. */
export type RangedAnswer = { status: 200 | 206 | 416; headers: Record<string, string>; part: ByteRange | null };

const SINGLE_RANGE = /^bytes=(\d*)-(\d*)$/;

/** Answers with the whole body, or with the part of it that a `Range` header asks for. */
export function answerByteRange(header: string | null | undefined, size: number): RangedAnswer {
  const range = parseByteRange(header, size);
  if (range === "unsatisfiable") {
    const headers = { "accept-ranges": "bytes", "content-range": `bytes */${size}`, "content-length": "0" };
    return { status: 416, headers, part: null };
  }
  const { start, end } = range ?? { start: 0, end: size - 1 };
  const headers = { "accept-ranges": "bytes", "content-length": String(end - start + 1) };
  return range
    ? { status: 206, headers: { ...headers, "content-range": `bytes ${start}-${end}/${size}` }, part: range }
    : { status: 200, headers, part: size > 0 ? { start, end } : null };
}

/** The part of a body that a `Range` header asks for; null asks for all of it. Several ranges at once are not served. */
export function parseByteRange(header: string | null | undefined, size: number): ByteRange | "unsatisfiable" | null {
  if (!header) return null;
  const [, first, last] = SINGLE_RANGE.exec(header) ?? [];
  if (!first && !last) return "unsatisfiable";
  if (Number(first) > Number.MAX_SAFE_INTEGER || Number(last) > Number.MAX_SAFE_INTEGER) return "unsatisfiable";

  const start = first ? Number(first) : Math.max(size - Number(last), 0);
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  return start > end ? "unsatisfiable" : { start, end };
}
