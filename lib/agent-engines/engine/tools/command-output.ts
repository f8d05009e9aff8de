/** What is kept of the beginning, and as much of the end. */
const MOST_CHARACTERS = 4 * 1_024 * 1_024;

/** The output of a command, of which nobody knows how much comes: the middle of a very long one is dropped. */
export class CommandOutput {
  bytes = 0;
  #head = "";
  #tail = "";
  #dropped = 0;

  add(chunk: string): void {
    this.bytes += Buffer.byteLength(chunk);
    const room = MOST_CHARACTERS - this.#head.length;
    this.#head += chunk.slice(0, room);
    this.#tail += chunk.slice(room);
    if (this.#tail.length <= 2 * MOST_CHARACTERS) return;
    this.#dropped += this.#tail.length - MOST_CHARACTERS;
    this.#tail = this.#tail.slice(-MOST_CHARACTERS);
  }

  /** Gives what came since the last time. */
  take(): string {
    const gap = this.#dropped > 0 ? `\n[${this.#dropped} characters were not kept]\n` : "";
    const text = `${this.#head}${gap}${this.#tail}`;
    this.#head = this.#tail = "";
    this.#dropped = 0;
    // Of a line that a program wrote again and again, as for its progress, the last form counts.
    return text.replace(/\r+\n/g, "\n").replace(/[^\n]*\r/g, "");
  }
}
