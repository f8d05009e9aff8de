// Fills in what the sandbox image's Dockerfile leaves open: versions as they are now, digests as they were published.
import { readFileSync, writeFileSync } from "node:fs";

const file = new URL("../packages/tarn-sandbox/src/images/base/Dockerfile", import.meta.url);
let dockerfile = readFileSync(file, "utf8");

const pinned = (name: string) => new RegExp(`^ARG ${name}=(.*)$`, "m").exec(dockerfile)?.[1] ?? "";

async function get(url: string, accept = "*/*"): Promise<string> {
  const response = await fetch(url, { headers: { accept } });
  if (!response.ok) throw new Error(`${url} answered ${response.status}.`);
  return (await response.text()).trim();
}

const newestCommit = (repository: string) => () =>
  get(`https://api.github.com/repos/${repository}/commits/HEAD`, "application/vnd.github.sha");

type Release = { assets: { name: string; digest: string | null }[] };

const publishedDigest = (repository: string, version: string, asset: (version: string) => string) => async () => {
  const tag = pinned(version);
  const release = await get(`https://api.github.com/repos/${repository}/releases/tags/v${tag}`);
  const { assets } = JSON.parse(release) as Release;
  return assets.find(({ name }) => name === asset(tag))?.digest?.replace("sha256:", "") ?? "";
};

const fff = (processor: string) =>
  publishedDigest("dmtrKovalenko/fff", "FFF_VERSION", () => `fff-mcp-${processor}-unknown-linux-gnu`);
const codeServer = (processor: string) =>
  publishedDigest("coder/code-server", "CODE_SERVER_VERSION", (tag) => `code-server-${tag}-linux-${processor}.tar.gz`);

const sources: Record<string, () => Promise<string>> = {
  NIX_INSTALLER_SHA256: () => get(`https://releases.nixos.org/nix/nix-${pinned("NIX_VERSION")}/install.sha256`),
  NIXPKGS_REV: () => get("https://channels.nixos.org/nixos-25.11/git-revision"),
  FFF_AMD64_SHA256: fff("x86_64"),
  FFF_ARM64_SHA256: fff("aarch64"),
  CODE_SERVER_AMD64_SHA256: codeServer("amd64"),
  CODE_SERVER_ARM64_SHA256: codeServer("arm64"),
  OH_MY_ZSH_COMMIT: newestCommit("ohmyzsh/ohmyzsh"),
  POWERLEVEL10K_COMMIT: newestCommit("romkatv/powerlevel10k"),
  ZSH_AUTOSUGGESTIONS_COMMIT: newestCommit("zsh-users/zsh-autosuggestions"),
  ZSH_SYNTAX_HIGHLIGHTING_COMMIT: newestCommit("zsh-users/zsh-syntax-highlighting"),
  ZSH_HISTORY_SUBSTRING_SEARCH_COMMIT: newestCommit("zsh-users/zsh-history-substring-search"),
};

for (const [name, source] of Object.entries(sources)) {
  if (pinned(name)) continue;
  const value = await source();
  if (!/^([0-9a-f]{40}|[0-9a-f]{64})$/.test(value)) throw new Error(`Nothing usable is published for ${name}.`);
  dockerfile = dockerfile.replace(`ARG ${name}=\n`, `ARG ${name}=${value}\n`);
  writeFileSync(file, dockerfile);
  console.log(`${name} ${value}`);
}
