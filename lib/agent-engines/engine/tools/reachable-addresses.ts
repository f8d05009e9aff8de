import { lookup } from "node:dns/promises";
import { isIP, type LookupFunction } from "node:net";
import { z } from "zod";
import { isPublicAddress } from "#lib/network/public-address.ts";
import type { ControllerChannel } from "../controller-channel.ts";

export type Address = { address: string; family: number };
/** Where to connect for a URL. Apps on this machine have certificates that only the person's browsers know. */
export type Reachable = { addresses: Address[]; isOwn: boolean };

/** A server may listen at either of them. */
const THIS_MACHINE: Address[] = [
  { address: "127.0.0.1", family: 4 },
  { address: "::1", family: 6 },
];

export type ReachableAddressesOptions = {
  /** Those of the thread's apps, which run on this machine. */
  previewOrigins: readonly string[];
  channel: ControllerChannel | null;
  /** The run has a shell on this machine, and can reach its services in any case. */
  reachesThisMachine?: boolean;
};

/** Keeps what a page or a model asks for away from the services of this machine and its network. */
export class ReachableAddresses {
  readonly #channel: ControllerChannel | null;
  readonly #reachesThisMachine: boolean;
  #origins: ReadonlySet<string>;

  constructor({ previewOrigins, channel, reachesThisMachine = false }: ReachableAddressesOptions) {
    this.#channel = channel;
    this.#reachesThisMachine = reachesThisMachine;
    this.#origins = originsOf(previewOrigins);
  }

  /** Throws for what is neither public nor one of the thread's apps. These may be known by any of the origins. */
  async find(url: URL, origins: readonly string[] = [url.origin]): Promise<Reachable> {
    const host = url.hostname.replace(/^\[|\]$/g, "");
    const addresses = await addressesOf(host);
    if (addresses.every(({ address }) => isPublicAddress(address))) return { addresses, isOwn: false };
    const isHere = addresses.every(({ address }) => /^127\.|^::1$/.test(address));
    if ((isHere && this.#reachesThisMachine) || (await this.#isPreview(origins))) return { addresses, isOwn: true };
    // Inside its container an app has another address, which is the one that an agent tries first.
    const known = [...this.#origins].join(", ") || "none runs now";
    throw new Error(
      `${url.origin} lies on this machine or its network. Only this thread's own apps can be opened there: ${known}.`,
    );
  }

  async #isPreview(asked: readonly string[]): Promise<boolean> {
    const isKnown = () => asked.some((origin) => this.#origins.has(origin));
    if (isKnown()) return true;
    // An app may have started since.
    if (!this.#channel) return false;
    const answer = z.object({ origins: z.array(z.string()) });
    const { origins } = await this.#channel.postToThread("/api/thread-mcp/preview-origins", {}, answer);
    this.#origins = originsOf(origins);
    return isKnown();
  }
}

/** Leads a connection to the addresses that were found, whatever the name stands for by then. */
export const lookupOf =
  ({ addresses }: Reachable): LookupFunction =>
  (_host, { all }, answer) =>
    all ? answer(null, addresses) : answer(null, addresses[0]!.address, addresses[0]!.family);

const originsOf = (urls: readonly string[]) => new Set(urls.map((url) => new URL(url).origin));

async function addressesOf(host: string): Promise<Address[]> {
  // Not every system knows the names below it.
  if (/(?:^|\.)localhost$/i.test(host)) return THIS_MACHINE;
  const family = isIP(host);
  return family ? [{ address: host, family }] : lookup(host, { all: true });
}
