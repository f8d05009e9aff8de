/*
 * Runs the WebFetch tool against small HTTP servers on the loopback address and checks both the
 * text it gives and the addresses it refuses. Each server gets a port of its own, and that decides
 * access: one origin is a local preview of the run, one comes in through the answer of the
 * channel, and one is named nowhere and must stay closed. A table of addresses and expected pieces
 * of text drives the calls one after the other.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { toolRun } from "#test/tool-calls.ts";

async function serve(
  pages: Record<string, { type?: string; body?: string | Buffer; location?: string }>,
): Promise<string> {
  const server = createServer((request, response) => {
    // The key is the whole request target, so "/" and "/?a" would be two pages. A key that is not
    // there gives 404 with the body "Gone".
    const page = pages[request.url!];
    if (page?.location) response.writeHead(302, { location: page.location }).end();
    else response.writeHead(page ? 200 : 404, { "content-type": page?.type ?? "text/html" }).end(page?.body ?? "Gone");
  });
  // Port 0 has the system pick a free one, and the port can be read only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test("a page is read as text, and only where the run may go", async () => {
  const secret = await serve({ "/": { body: "secret" } });
  const app = await serve({
    "/": {
      body: `<head><title>no</title></head><h1>Hi &amp; welcome</h1><script>no()</script><ul><li>one <a href="/two">two</a></ul><pre>a
  b</pre><table><tr><td>1<td>2<tr><td>3<td>4</table>`,
    },
    "/moved": { location: "/" },
    "/away": { location: `${secret}/` },
    "/file": { location: "file:///etc/passwd" },
    "/picture": { type: "image/png", body: Buffer.from([137, 80]) },
    "/old": { type: "text/plain; charset=iso-8859-1", body: Buffer.from("é", "latin1") },
  });
  // It is missing from localPreviews, so that only what postToThread answers can open it.
  const started = await serve({ "/": { type: "text/plain", body: "started since" } });
  const { call } = await toolRun({
    input: { localPreviews: { origins: [app] } },
    channel: { postToThread: async () => ({ origins: [`${app}/x`, `${started}/`] }) as never },
  });
  const page = "# Hi & welcome\n\n- one [two](APP/two)\n\n```\na\n  b\n```\n\n| 1 | 2\n| 3 | 4";
  // The other spellings below reach the same server: 0x7f.1, for one, is parsed as 127.0.0.1.
  const port = new URL(secret).port;
  const refused = "lies on this machine or its network";
  const cases: [url: string, text: string][] = [
    [`${app}/`, page.replace("APP", app)],
    [`${app}/moved`, page.replace("APP", app)],
    [`${app}/old`, "é"],
    [`${app}/gone`, "[The server answered 404 Not Found.]\n\nGone"],
    [`${app}/picture`, `${app}/picture is image/png, which is no text.`],
    [`${started}/`, "started since"],
    [`${app}/away`, refused],
    [`${app}/file`, "leads to file:///etc/passwd, which is no page."],
    ...[
      `http://localhost:${port}`,
      `http://[::ffff:127.0.0.1]:${port}`,
      `http://0x7f.1:${port}`,
      `http://0:${port}`,
    ].map((url): [string, string] => [url, refused]),
    ...["http://169.254.169.254/latest/meta-data", "http://192.168.0.1", "http://[fd00::1]"].map(
      (url): [string, string] => [url, refused],
    ),
  ];
  for (const [url, text] of cases) expect((await call("WebFetch", { url })).text, url).toContain(text);
});
