/** The host of the window app. It stays the same at every start, so that pages keep their own storage. */
export const APP_HOST = "app.localhost";
export const APP_ORIGIN = `http://${APP_HOST}`;

/** Turns addresses of the application's own scheme into those that Chromium loads, and back. */
export class AppAddresses {
  /** The origin as the application names it, such as `scheme://app`. */
  readonly #own: string;

  constructor(scheme: string) {
    this.#own = `${scheme}://app`;
  }

  /** The address that Chromium loads. Other addresses stay as they are. */
  toPage(url: string): string {
    return exchange(url, this.#own, APP_ORIGIN);
  }

  fromPage(url: string): string {
    return exchange(url, APP_ORIGIN, this.#own);
  }

  /** The text of a page or policy, with every mention of the origin exchanged. */
  textToPage(text: string): string {
    return text.replaceAll(this.#own, APP_ORIGIN);
  }
}

function exchange(url: string, from: string, to: string): string {
  const rest = url.slice(from.length);
  return url.startsWith(from) && (rest === "" || "/?#".includes(rest[0]!)) ? to + rest : url;
}
