/*
 * Runs a small local server as the proxy and another as a server on this machine, then looks at
 * which of them answers. The first half changes the dispatcher of the whole process, the second
 * opens one for each environment.
 */
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { fetch as fetchWith } from "undici";
import { expect, onTestFinished, test } from "vitest";
import { openWayOut, takeWayOut } from "./way-out.ts";

async function serve(answer: RequestListener): Promise<string> {
  const server = createServer(answer);
  onTestFinished(() => void server.close());
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  return `127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test("requests leave by the person's proxy, and reach this machine without it", async () => {
  const own = `http://${await serve((_, response) => response.end("own"))}`;
  const proxy = await serve(({ url }, response) => response.end(`by proxy: ${url}`));
  // Names under .invalid never resolve, so an answer can only have come by the proxy.
  const far = "http://models.invalid/v1";
  await takeWayOut({ HTTP_PROXY: `http://${proxy}` });
  const ask = (url: string) => fetch(url).then((answer) => answer.text());
  expect([await ask(far), await ask(own)]).toEqual([`by proxy: ${far}`, "own"]);

  const answers = async (env: NodeJS.ProcessEnv) => {
    const dispatcher = await openWayOut({ headersTimeout: 0 }, env);
    return fetchWith(far, { dispatcher }).then((answer) => answer.text());
  };
  expect(await answers({ http_proxy: proxy })).toBe(`by proxy: ${far}`);
  // Each of these goes direct and fails on the name: no proxy, all hosts exempt, this host's
  // suffix exempt, and an address that can't be parsed.
  for (const env of [
    {},
    { http_proxy: proxy, NO_PROXY: "*" },
    { http_proxy: proxy, no_proxy: ".invalid" },
    { http_proxy: "http://:" },
  ])
    await expect(answers(env), JSON.stringify(env)).rejects.toThrow("fetch failed");
});
