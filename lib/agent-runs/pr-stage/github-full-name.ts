/** By what an address on GitHub begins with. */
const GITHUB =
  /^(?:https?:\/\/(?:[^/@]*@)?github\.com\/|git@github\.com:|ssh:\/\/git@(?:github\.com|ssh\.github\.com:443)\/)/i;
/** An address for SSH, which may name its host by the alias of a settings file. */
const OVER_SSH = /^(?:ssh:\/\/)?git@([\w.][\w.-]*)(?::443)?[:/](?=[^/])/i;

/** The repository that a remote's address names on GitHub, as "owner/name"; null for any other. */
export function parseGithubFullName(url: string): string | null {
  const path = url.replace(GITHUB, "");
  const [, fullName] = /^([^/]+\/[^/]+?)(?:\.git)?\/?$/i.exec(path) ?? [];
  return fullName && path !== url ? fullName : null;
}

/** The host that an address for SSH names, and the same address with GitHub in its place. */
export function sshAddress(url: string): { host: string; onGithub: string } | null {
  const [start, host] = OVER_SSH.exec(url) ?? [];
  return start && host ? { host, onGithub: `git@github.com:${url.slice(start.length)}` } : null;
}

/** Letter case does not count on GitHub. */
export function sameRepo(a: string | null, b: string | null): boolean {
  return a !== null && a.toLowerCase() === b?.toLowerCase();
}

/** Takes names and passwords out of the web addresses in a text. */
export function withoutCredentials(text: string): string {
  return text.replace(/(https?:\/\/)[^/@\s]*@/gi, "$1");
}
