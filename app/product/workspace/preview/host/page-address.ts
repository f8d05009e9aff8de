export const pathOf = ({ pathname, search, hash }: URL): string => pathname + search + hash;

/**
 * What an address means to someone who looks at a page: a whole address, or a path of its app. Null when it leads out of
 * the allowed origins, as a path with two slashes in front does.
 */
export function addressOn(address: string, page: string, allowedOrigins: readonly string[]): URL | null {
  const text = address.trim();
  const isRelative = /^[/?#]/.test(text) || /^https?:\/\//i.test(text);
  const url = URL.parse(isRelative ? text : `/${text}`, page);
  return url && /^https?:$/.test(url.protocol) && allowedOrigins.includes(url.origin) ? url : null;
}
