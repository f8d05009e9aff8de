/*
 * Runs a small HTTP server on loopback for the running test and hands back a client that points at
 * it. A request is read in full and added to `requests` before `reply` sees it, so a test can
 * check afterwards what was asked and with which token.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { onTestFinished } from "vitest";
import { GithubApi } from "../../lib/runtime/github/github-api.ts";

type Reply = { status?: number; headers?: Record<string, string>; body?: unknown };

export type GithubRequest = { method: string; path: string; token: string | null; body: unknown };

/** Stands in for GitHub's interface. It answers what `reply` gives for a request, and 404 to all others. */
export async function githubServer(reply: (request: GithubRequest) => Reply | undefined) {
  const requests: GithubRequest[] = [];
  const server = createServer(async (incoming, outgoing) => {
    const { method = "", url: path = "", headers } = incoming;
    const token = headers.authorization?.replace("Bearer ", "") ?? null;
    // An empty body becomes null, as JSON.parse would throw on an empty text.
    const request = { method, path, token, body: JSON.parse((await text(incoming)) || "null") };
    requests.push(request);
    const { status = 200, headers: sent = {}, body = "" } = reply(request) ?? { status: 404 };
    outgoing.writeHead(status, sent).end(typeof body === "string" ? body : JSON.stringify(body));
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => {
    // Connections still in use would otherwise hold up the close.
    server.closeAllConnections();
    server.close();
  });
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { url, github: new GithubApi({ url }), requests };
}
