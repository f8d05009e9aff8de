const OWN_WORDS = /^(?:samesite|secure|partitioned)\b/i;

/**
 * A cookie as an app sets it, so that a browser also keeps it where the window frames the app: to the browser those are two
 * sites. It belongs to that one place then, so that no other site's page can use it.
 */
export function framedCookie(cookie: string): string {
  const [value = "", ...attributes] = cookie.split(";").map((part) => part.trim());
  const kept = attributes.filter((attribute) => attribute !== "" && !OWN_WORDS.test(attribute));
  return [value, ...kept, "SameSite=None", "Secure", "Partitioned"].join("; ");
}
