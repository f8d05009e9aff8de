import { BlockList, isIP } from "node:net";

/** Networks that no public page lies in: this machine, its neighbours, and what has a special meaning. */
const OWN_NETWORKS = new BlockList();
for (const network of [
  ...["0.0.0.0/8", "10.0.0.0/8", "100.64.0.0/10", "127.0.0.0/8", "169.254.0.0/16", "172.16.0.0/12", "192.0.0.0/24"],
  ...["192.168.0.0/16", "198.18.0.0/15", "224.0.0.0/3", "::/127", "fc00::/7", "fe80::/9", "ff00::/8"],
]) {
  const [prefix = "", bits] = network.split("/");
  OWN_NETWORKS.addSubnet(prefix, Number(bits), prefix.includes(":") ? "ipv6" : "ipv4");
}

/** Names that only this machine, its network or its containers know. */
const OWN_NAME = /^[^.]+$|\.(?:local|localhost|lan|home|internal|home\.arpa)$/i;

export function isPublicAddress(address: string): boolean {
  return !OWN_NETWORKS.check(address, isIP(address) === 6 ? "ipv6" : "ipv4");
}

/** Whether an address such as "https://models.example.com/v1" lies outside this machine and its network. */
export function isPublicServer(url: string): boolean {
  const host = URL.parse(url)?.hostname.replace(/^\[|\]$/g, "") ?? "";
  return isIP(host) ? isPublicAddress(host) : !OWN_NAME.test(host) && host !== "";
}
