import { once } from "node:events";
import type { Server } from "node:http";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { Agent, fetch, type RequestInit } from "undici";
import { onTestFinished } from "vitest";
import { temporaryFolder } from "./temporary-folder.ts";

/** Has a server listen as the application does for its runs, and gives them that address. */
export async function listenForRuns(server: Server): Promise<string> {
  const path = join(await temporaryFolder(), "thread.sock");
  await once(server.listen(path), "listening");
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  return pathToFileURL(path).href;
}

/** `fetch` for the address that runs ask at. */
export function askAsRun(serverUrl: string, path: string | URL, init: RequestInit = {}) {
  const dispatcher = new Agent({ connect: { socketPath: fileURLToPath(serverUrl) } });
  return fetch(new URL(path, "http://localhost"), { ...init, dispatcher });
}
