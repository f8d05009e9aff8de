/** Lets the process live on when the terminal that it writes to is closed: the next line of a log would end it. */
export function outliveTerminal(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {});
}
