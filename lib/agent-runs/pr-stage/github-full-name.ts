/** By what an address on GitHub begins with. */
const GITHUB = /^(?:https?:\/\/(?:[^/@]*@)?github\.com\/|git@github\.com:|ssh:\/\/git@github\.com\/)/i;

/** The repository that a remote's address names on GitHub, as "owner/name"; null for any other. */
export function parseGithubFullName(url: string): string | null {
  const path = url.replace(GITHUB, "");
  const [, fullName] = /^([^/]+\/[^/]+?)(?:\.git)?\/?$/i.exec(path) ?? [];
  return fullName && path !== url ? fullName : null;
}

/** Letter case does not count on GitHub. */
export function sameRepo(a: string | null, b: string | null): boolean {
  return a !== null && a.toLowerCase() === b?.toLowerCase();
}

/** Takes names and passwords out of the web addresses in a text. */
export function withoutCredentials(text: string): string {
  return text.replace(/(https?:\/\/)[^/@\s]*@/gi, "$1");
}
