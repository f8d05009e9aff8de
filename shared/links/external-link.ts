const EXTERNAL_PROTOCOLS: readonly string[] = ["http:", "https:", "mailto:"];

/** Whether a link may leave the application for the browser or the mail program. */
export function isAllowedExternalUrl(text: string): boolean {
  return URL.canParse(text) && EXTERNAL_PROTOCOLS.includes(new URL(text).protocol);
}
