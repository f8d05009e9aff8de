import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { onTestFinished } from "vitest";

type WaitingPrompt = { runId: string; prompt: string; attachments?: object[] };

/** A controller on loopback that hands out prompts to the run that asks for them with the token. */
export async function waitingPrompts(...prompts: WaitingPrompt[]) {
  const token = "run-token";
  const server = createServer(async (request, response) => {
    const body = JSON.parse(Buffer.concat(await request.toArray()).toString());
    const isAllowed = request.url === "/api/internal/claim-prompt" && body.token === token;
    const answer = isAllowed ? { prompt: prompts.shift() ?? null } : { message: "invalid bearer token" };
    response.writeHead(isAllowed ? 200 : 401, { "content-type": "application/json" }).end(JSON.stringify(answer));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  const { port } = server.address() as AddressInfo;
  return { prompts, localChannel: { serverUrl: `http://127.0.0.1:${port}`, token } };
}
