/*
 * Serves prompts and worker controls from arrays that the test also holds, so a test can add work
 * between requests and read the receipts that came in.
 */
import { createServer } from "node:http";
import { listenForRuns } from "./thread-socket.ts";

type WaitingPrompt = { runId: string; prompt: string; attachments?: object[] };

/**
 * A controller that hands out prompts to the run that asks for them with the token, and what its workers
 * are told.
 */
export async function waitingPrompts(...prompts: WaitingPrompt[]) {
  const token = "run-token";
  const controls: object[] = [];
  const receipts: object[] = [];
  const server = createServer(async (request, response) => {
    const body = JSON.parse(Buffer.concat(await request.toArray()).toString());
    const answers: Record<string, () => object> = {
      "/api/internal/claim-prompt": () => ({ prompt: prompts.shift() ?? null }),
      "/api/internal/worker-controls": () => {
        receipts.push(...body.receipts);
        // Empties the shared array in place, so each control goes out once.
        return { controls: controls.splice(0) };
      },
    };
    // The token is compared before a handler is chosen, so a refused request takes no prompt and
    // drains no controls. An unknown path gets the same 401.
    const give = body.token === token ? answers[request.url!] : undefined;
    const isAllowed = give !== undefined;
    const answer = give?.() ?? { message: "invalid bearer token" };
    response.writeHead(isAllowed ? 200 : 401, { "content-type": "application/json" }).end(JSON.stringify(answer));
  });
  return { prompts, controls, receipts, localChannel: { serverUrl: await listenForRuns(server), token } };
}
