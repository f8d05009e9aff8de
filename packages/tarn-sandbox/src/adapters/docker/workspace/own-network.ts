import { isDeepStrictEqual } from "node:util";
import { z } from "zod";
import { type EngineApi, engineFailure } from "../engine-api.ts";

const CHANGE_MS = 30_000;
/** Left to itself, Docker gives each network so many addresses that it runs out after some thirty. */
const SUBNETS = Array.from({ length: 512 }, (_, index) => `10.213.${index >> 5}.${(index % 32) * 8}/29`);

const NONE_LEFT =
  "Docker has no room for another network, which this sandbox needs for itself. Put the sandboxes of other threads to sleep, or remove networks that nobody uses with “docker network prune”, then try again.";

const networksSchema = z.array(
  z.object({
    IPAM: z.object({ Config: z.array(z.object({ Subnet: z.string().optional() })).nullish() }).nullish(),
  }),
);

const networkSchema = z.object({ Id: z.string(), Labels: z.unknown() }).nullable();

/**
 * The network that a container has for itself: on a shared one each could reach the apps and databases of all others.
 * It is there while the container runs, since Docker takes long to start with hundreds of them.
 */
export class OwnNetwork {
  readonly name: string;
  readonly #api: EngineApi;
  readonly #labels: object;

  constructor({ api, name, labels }: { api: EngineApi; name: string; labels: object }) {
    this.name = name;
    this.#api = api;
    this.#labels = labels;
  }

  /** Makes it unless it is there. */
  async make(): Promise<void> {
    // The last one leaves the choice to Docker.
    for (const subnet of [...(await this.#freeSubnets()), null]) {
      const reply = await this.#api.request(
        "POST",
        "/networks/create",
        {
          Name: this.name,
          CheckDuplicate: true,
          Labels: this.#labels,
          ...(subnet && { IPAM: { Config: [{ Subnet: subnet }] } }),
        },
        CHANGE_MS,
      );
      const failure = engineFailure(reply);
      if (reply.status === 201 || /already exists/i.test(failure)) return;
      if (!/overlap|subnetted|address pool/i.test(failure)) throw new Error(failure);
    }
    throw new Error(NONE_LEFT);
  }

  /** Takes a container out of the networks that it is in, and into this one. */
  async take(container: string, networks: readonly string[]): Promise<void> {
    await this.make();
    // Of a network that was removed, the container would go on looking for exactly that one.
    for (const network of networks) await this.#change(network, "disconnect", { Container: container, Force: true });
    await this.#change(this.name, "connect", { Container: container });
  }

  /** Removes it when nothing runs in it. Another's of that name stays. */
  async remove(): Promise<void> {
    const found = networkSchema.parse(await this.#api.find(`/networks/${this.name}`));
    if (found && isDeepStrictEqual(found.Labels, this.#labels))
      await this.#api.request("DELETE", `/networks/${found.Id}`, undefined, CHANGE_MS);
  }

  async #change(network: string, verb: "connect" | "disconnect", body: object): Promise<void> {
    const path = `/networks/${encodeURIComponent(network)}/${verb}`;
    const reply = await this.#api.request("POST", path, body, CHANGE_MS);
    if (reply.status !== 200) throw new Error(engineFailure(reply));
  }

  /** In any order, so that sandboxes that start together seldom want the same. */
  async #freeSubnets(): Promise<string[]> {
    const networks = networksSchema.parse(await this.#api.find("/networks"));
    const taken = new Set(networks.flatMap(({ IPAM }) => IPAM?.Config ?? []).map(({ Subnet }) => Subnet));
    const from = Math.floor(Math.random() * SUBNETS.length);
    return [...SUBNETS.slice(from), ...SUBNETS.slice(0, from)].filter((subnet) => !taken.has(subnet));
  }
}
