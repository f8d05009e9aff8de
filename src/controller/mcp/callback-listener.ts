/*
 * Runs a small HTTP server on this computer that receives the browser when a provider sends it
 * back. Opening it yields the redirect address to give to the provider. Each GET on the callback
 * path passes its query to the answer function, and the page that returns is sent as HTML. The
 * server does not stop by itself after an answer: its owner has to close it.
 */
import { once } from "node:events";
import type { IncomingMessage, ServerResponse } from "node:http";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

/** What the browser shows when it comes back from the provider. */
export type CallbackPage = { title: string; body: string };

const PATH = "/callback";
const ENTITIES: Record<string, string> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
};

/** The address on this computer to which a provider sends the browser back, for one sign-in. */
export class CallbackListener {
  readonly redirectUri: string;
  readonly #server: ReturnType<typeof createServer>;

  static async open(answer: (query: URLSearchParams) => Promise<CallbackPage>): Promise<CallbackListener> {
    // With unref, a sign-in that is never finished does not keep the process running.
    const server = createServer((request, response) => void respond(request, response, answer)).unref();
    server.listen(0, "127.0.0.1");
    await once(server, "listening");
    return new CallbackListener(server);
  }

  private constructor(server: ReturnType<typeof createServer>) {
    // The address is known only once the server listens, which is why open waits for that before
    // it calls the constructor.
    const { port } = server.address() as AddressInfo;
    this.redirectUri = `http://127.0.0.1:${port}${PATH}`;
    this.#server = server;
  }

  /** A page that is being answered still arrives. */
  close(): void {
    this.#server.close();
  }
}

async function respond(
  { method, url = "" }: IncomingMessage,
  response: ServerResponse,
  answer: (query: URLSearchParams) => Promise<CallbackPage>,
): Promise<void> {
  // A connection that stays open would keep the address taken.
  response.setHeader("connection", "close");
  // Without a "?" the query is undefined, and the answer function gets empty parameters.
  const [path, query] = url.split("?", 2);
  if (method !== "GET" || path !== PATH) {
    response.writeHead(404, { "content-type": "text/plain" }).end("Not found");
    return;
  }
  const page = await answer(new URLSearchParams(query));
  response.writeHead(200, { "content-type": "text/html; charset=utf-8", "cache-control": "no-store" });
  response.end(htmlOf(page));
}

function htmlOf(page: CallbackPage): string {
  const title = escaped(page.title);
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${title}</title>
<style>
:root { color-scheme: light dark; font: 1rem/1.5 system-ui, sans-serif; }
main { max-width: 28rem; margin: 20vh auto 0; padding: 0 1.5rem; }
h1 { font-size: 1.5rem; line-height: 1.25; }
</style>
</head>
<body>
<main>
<h1>${title}</h1>
<p>${escaped(page.body)}</p>
</main>
</body>
</html>
`;
}

function escaped(text: string): string {
  // One pass over the text, so the "&" of an inserted entity is not escaped again: "<b>" becomes
  // "&lt;b&gt;".
  return text.replace(/[&<>"']/g, (character) => ENTITIES[character]!);
}
