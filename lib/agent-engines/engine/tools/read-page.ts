/*
 * Fetches an address and gives its content as text, with HTML converted. Each address first goes
 * through `find`, and the agent made for it connects only to what that found, so a name that
 * resolves differently a moment later leads nowhere else. Redirects are followed here by
 * recursion, because `fetch` would follow them without that check.
 */
import { Agent, fetch, type Response } from "undici";
import { htmlToText } from "./html-text.ts";
import { lookupOf, type ReachableAddresses } from "./reachable-addresses.ts";

const MOST_REDIRECTS = 10;
const MOST_BYTES = 5 * 1_024 * 1_024;
const HEADERS = {
  accept: "text/markdown, text/html;q=0.9, text/*;q=0.8, application/json;q=0.8, */*;q=0.1",
  "user-agent": "Tarnwick",
};

type Reading = { addresses: ReachableAddresses; signal: AbortSignal };

/** Gives a page as text. Every address on the way is checked, and then connected to as it was checked. */
export async function readPage(url: URL, { addresses, signal }: Reading, redirects = 0): Promise<string> {
  const reachable = await addresses.find(url);
  const agent = new Agent({ connect: { lookup: lookupOf(reachable), rejectUnauthorized: !reachable.isOwn } });
  try {
    const response = await fetch(url, { dispatcher: agent, redirect: "manual", signal, headers: HEADERS });
    const location = response.headers.get("location");
    // A 3xx answer without a location, such as 304, has nowhere to lead and is read like any
    // other.
    if (response.status < 300 || response.status >= 400 || !location) {
      const text = await textOf(response, url);
      return response.ok ? text : `[The server answered ${response.status} ${response.statusText}.]\n\n${text}`;
    }
    const target = new URL(location, url);
    if (!/^https?:$/.test(target.protocol)) throw new Error(`${url} leads to ${target}, which is no page.`);
    // The first call counts 0, so ten redirects are followed and the eleventh throws.
    if (redirects === MOST_REDIRECTS) throw new Error(`${url} leads from one address to the next without end.`);
    // Without `await` the agent would be destroyed before the next page is read, and its errors
    // would miss the `catch`.
    return await readPage(target, { addresses, signal }, redirects + 1);
  } catch (error) {
    // The reason why it could not connect lies inside.
    throw error instanceof TypeError && error.cause instanceof Error ? error.cause : error;
  } finally {
    await agent.destroy();
  }
}

async function textOf(response: Response, url: URL): Promise<string> {
  const type = response.headers.get("content-type") ?? "text/plain";
  const isPage = /html/i.test(type);
  if (!isPage && !/^text\/|json|xml|yaml|javascript|markdown/i.test(type))
    throw new Error(`${url} is ${type}, which is no text.`);
  const chunks: Uint8Array[] = [];
  let length = 0;
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk);
    length += chunk.length;
    if (length > MOST_BYTES) break;
  }
  const bytes = Buffer.concat(chunks);
  // The header goes before a meta tag in the first 1,024 bytes. Latin-1 gives each byte a
  // character, so searching them needs no known encoding.
  const charset =
    /charset="?([\w-]+)/i.exec(type)?.[1] ??
    /<meta[^>]+charset="?([\w-]+)/i.exec(bytes.toString("latin1", 0, 1_024))?.[1];
  const text = decode(bytes, charset);
  const cut = length > MOST_BYTES ? "\n\n[The rest was not read.]" : "";
  return (isPage ? htmlToText(text, url) : text) + cut;
}

function decode(bytes: Buffer, charset = "utf-8"): string {
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    // `TextDecoder` throws for a charset name that it does not know, and the bytes are then read
    // as UTF-8.
    return bytes.toString();
  }
}
