/** Images that keep their data in a folder of the container without saying so, by their repository. */
const KNOWN_DATA_PATHS = new Map([
  ["elasticsearch", "/usr/share/elasticsearch/data"],
  ["elasticsearch/elasticsearch", "/usr/share/elasticsearch/data"],
  ["opensearchproject/opensearch", "/usr/share/opensearch/data"],
  ["getmeili/meilisearch", "/meili_data"],
  ["qdrant/qdrant", "/qdrant/storage"],
  ["valkey/valkey", "/data"],
  ["redis/redis-stack", "/data"],
  ["redis/redis-stack-server", "/data"],
]);

/** The folders that must outlive a container of the image; null when the image itself names them, or is unknown. */
export function defaultServiceDataPaths(image: string): string[] | null {
  const folder = KNOWN_DATA_PATHS.get(imageRepository(image));
  return folder === undefined ? null : [folder];
}

/** What an image reference names, without registry, tag and digest. */
export function imageRepository(image: string): string {
  const [name = ""] = image.trim().split("@", 1);
  const tag = name.lastIndexOf(":");
  const parts = (tag > name.lastIndexOf("/") ? name.slice(0, tag) : name).split("/");
  if (parts.length > 1 && /[.:]|^localhost$/.test(parts[0]!)) parts.shift();
  if (parts.length > 1 && parts[0] === "library") parts.shift();
  return parts.join("/").toLowerCase();
}
