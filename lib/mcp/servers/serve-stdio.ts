import { createInterface } from "node:readline";
import type { ServedTools } from "./tool-protocol.ts";
import { ToolProtocol } from "./tool-protocol.ts";

/** Serves tools to the agent that started this process, until the agent closes its end. */
export function serveStdio(served: ServedTools): void {
  const protocol = new ToolProtocol(served);
  createInterface({ input: process.stdin })
    .on("line", async (line) => {
      if (!line.trim()) return;
      const answer = await protocol.answer(line);
      if (answer) process.stdout.write(`${JSON.stringify(answer)}\n`);
    })
    .on("close", () => process.exit());
}
