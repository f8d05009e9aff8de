/*
 * Fills the open build arguments of a Dockerfile with commits and checksums looked up on the web.
 * publishedPins goes through the open ARG lines one after the other, asks the entry of SOURCES
 * with that name, and accepts a value just when it looks like a hash. An entry can read a version
 * pinned in the same Dockerfile, so that the checksum belongs to that version. One failed lookup
 * fails the whole call.
 */
import { timeLimit } from "#shared/time-limit.ts";

type Pins = Record<string, string>;
type Release = { assets: { name: string; digest: string | null }[] };

const REQUEST_MS = 30_000;

/** What the makers publish now for the versions and digests that a Dockerfile leaves open. */
export async function publishedPins(dockerfile: string): Promise<Pins> {
  const pins: Pins = {};
  // "ARG X=" counts as open and "ARG X=1" does not, as the line has to end after the equals sign.
  for (const [, name] of dockerfile.matchAll(/^ARG (\w+)=$/gm)) {
    const value = await SOURCES[name!]?.((other) => new RegExp(`^ARG ${other}=(.*)$`, "m").exec(dockerfile)?.[1] ?? "");
    // A Git commit has 40 hex digits, a SHA-256 has 64. An empty value or a page of text stops
    // here.
    if (!value || !/^([0-9a-f]{40}|[0-9a-f]{64})$/.test(value)) throw new Error(`Nothing is published for ${name}.`);
    pins[name!] = value;
  }
  return pins;
}

type Source = (pinned: (name: string) => string) => Promise<string>;

async function get(url: string, accept = "*/*"): Promise<string> {
  const response = await fetch(url, { headers: { accept }, signal: timeLimit(REQUEST_MS) });
  if (!response.ok) throw new Error(`${url} answered ${response.status}.`);
  return (await response.text()).trim();
}

/**
 * This media type makes GitHub answer with the bare commit hash instead of JSON.
 */
const newestCommit = (repository: string) => () =>
  get(`https://api.github.com/repos/${repository}/commits/HEAD`, "application/vnd.github.sha");

function releasedFile(repository: string, version: string, asset: (version: string) => string): Source {
  return async (pinned) => {
    const tag = pinned(version);
    const release = await get(`https://api.github.com/repos/${repository}/releases/tags/v${tag}`);
    const { assets } = JSON.parse(release) as Release;
    // A missing asset or a null digest gives an empty string, which publishedPins refuses.
    return assets.find(({ name }) => name === asset(tag))?.digest?.replace("sha256:", "") ?? "";
  };
}

const fff = (processor: string) =>
  releasedFile("dmtrKovalenko/fff", "FFF_VERSION", () => `fff-mcp-${processor}-unknown-linux-gnu`);
const codeServer = (processor: string) =>
  releasedFile("coder/code-server", "CODE_SERVER_VERSION", (tag) => `code-server-${tag}-linux-${processor}.tar.gz`);

const SOURCES: Record<string, Source> = {
  NIX_INSTALLER_SHA256: (pinned) => get(`https://releases.nixos.org/nix/nix-${pinned("NIX_VERSION")}/install.sha256`),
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
