import { framedCookie } from "#shared/framed-cookie.ts";

/** Lets the page's scripts keep cookies, as its app can. */
export function keepFramedCookies(): void {
  const cookies = Object.getOwnPropertyDescriptor(Document.prototype, "cookie")!;
  Object.defineProperty(Document.prototype, "cookie", {
    ...cookies,
    set(this: Document, cookie: unknown) {
      cookies.set!.call(this, framedCookie(String(cookie)));
    },
  });
}
