const LINE_FEED = 0x0a;

/** Collects bytes as they come, and gives `take` each whole line that is not blank. */
export function collectLines(take: (line: string) => void): (bytes: Uint8Array) => void {
  let begun: Uint8Array[] = [];
  return (bytes) => {
    const end = bytes.lastIndexOf(LINE_FEED) + 1;
    if (end === 0) {
      begun.push(bytes);
      return;
    }
    const lines = Buffer.concat([...begun, bytes.subarray(0, end)]).toString();
    begun = [bytes.subarray(end)];
    for (const line of lines.split("\n")) if (line.trim() !== "") take(line);
  };
}
