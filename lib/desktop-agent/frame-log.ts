import { appendFileSync, closeSync, fstatSync, openSync, readSync } from "node:fs";

const LINE_FEED = 0x0a;
const MOST_FRAMES = 128;
const MOST_BYTES = 524_288;

/** What was just read of a log. All logs share it, since each look is over before the next begins. */
const chunk = Buffer.allocUnsafe(65_536);

/** A run event or a marker object, as the engine wrote it. */
export type FrameData = Record<string, unknown>;

/**
 * The file to which an engine appends its frames, a line each. A frame's number is its place among the lines that hold
 * one, whoever reads them and when. Only where they begin and end is kept in memory: a frame can hold a recording.
 */
export class FrameLog {
  readonly #path: string;
  #inode: number | undefined;
  #starts: number[] = [];
  #ends: number[] = [];
  /** Where the line begins that has no line feed yet. */
  #openLine = 0;
  /** How far line feeds were looked for. */
  #seen = 0;
  #hasTerminal = false;

  constructor(path: string) {
    this.#path = path;
  }

  /** How many frames the last look found. */
  get length(): number {
    return this.#ends.length;
  }

  /** Whether the engine wrote how it ended, as far as the last look went. */
  get hasTerminal(): boolean {
    return this.#hasTerminal;
  }

  /** Takes up what was written since the last look, and tells whether there were new frames. */
  catchUp(): boolean {
    const known = this.length;
    withFile(this.#path, (file) => {
      const { ino, size } = fstatSync(file);
      if (ino !== this.#inode || size < this.#seen || !this.#isAtLineStart(file)) this.forget();
      this.#inode = ino;
      for (let read = -1; read !== 0; this.#seen += read) {
        read = readSync(file, chunk, 0, chunk.length, this.#seen);
        this.#takeLines(file, chunk.subarray(0, read));
      }
    });
    return this.length > known;
  }

  /** The frames after the first `from`, as many as fit a page. */
  page(from: number): FrameData[] {
    const start = this.#starts[from];
    if (start === undefined) return [];
    let to = from;
    for (let bytes = 0; to < this.length && to - from < MOST_FRAMES; to++) {
      bytes += this.#ends[to]! - this.#starts[to]!;
      if (bytes > MOST_BYTES && to > from) break;
    }
    const bytes = withFile(this.#path, (file) => readRange(file, start, this.#ends[to - 1]!));
    const frames: FrameData[] = [];
    for (let index = from; index < to; index++)
      frames.push(parseFrame(bytes.subarray(this.#starts[index]! - start, this.#ends[index]! - start))!);
    return frames;
  }

  /** Closes the log with an error, unless the engine itself wrote how it ended. */
  fail(code: string, message: string): void {
    this.catchUp();
    if (this.#seen > this.#openLine) {
      // The engine died within a line.
      appendFileSync(this.#path, "\n");
      this.catchUp();
    }
    if (this.#hasTerminal) return;
    appendFileSync(this.#path, `${JSON.stringify({ kind: "error", data: { code, message } })}\n`);
    this.catchUp();
  }

  /** Frees the memory. The next look finds the same frames under the same numbers. */
  forget(): void {
    this.#starts = [];
    this.#ends = [];
    this.#openLine = 0;
    this.#seen = 0;
    this.#hasTerminal = false;
  }

  /** Whether the file is still the one that was read, and was not cut and filled again. */
  #isAtLineStart(file: number): boolean {
    return this.#openLine === 0 || readRange(file, this.#openLine - 1, this.#openLine)[0] === LINE_FEED;
  }

  #takeLines(file: number, bytes: Buffer): void {
    for (let feed = bytes.indexOf(LINE_FEED); feed >= 0; feed = bytes.indexOf(LINE_FEED, feed + 1)) {
      const start = this.#openLine;
      const end = this.#seen + feed;
      const line = start < this.#seen ? readRange(file, start, end) : bytes.subarray(start - this.#seen, feed);
      this.#openLine = end + 1;
      const frame = parseFrame(line);
      if (!frame) continue;
      this.#starts.push(start);
      this.#ends.push(end);
      this.#hasTerminal ||= frame["kind"] === "done" || frame["kind"] === "error" || frame["__suspend__"] === true;
    }
  }
}

/** Null for a line that is torn or holds no object. Such lines have no number. */
function parseFrame(line: Buffer): FrameData | null {
  try {
    const frame: unknown = JSON.parse(line.toString());
    return typeof frame === "object" && !Array.isArray(frame) ? (frame as FrameData | null) : null;
  } catch {
    return null;
  }
}

function withFile<Result>(path: string, use: (file: number) => Result): Result {
  const file = openSync(path, "r");
  try {
    return use(file);
  } finally {
    closeSync(file);
  }
}

function readRange(file: number, start: number, end: number): Buffer {
  const bytes = Buffer.allocUnsafe(end - start);
  let size = 0;
  for (let read = 1; read > 0 && size < bytes.length; size += read)
    read = readSync(file, bytes, size, bytes.length - size, start + size);
  return bytes.subarray(0, size);
}
