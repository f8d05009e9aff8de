/*
 * Reads and changes the page's localStorage, sessionStorage and cookies. Deleting and clearing
 * both end with a fresh snapshot, so the answer shows the state after the change. Cookies take a
 * path of their own, because document.cookie has no call for removal and can only be overwritten
 * with an expired entry.
 */
import type { Commands } from "./command.ts";

type Entry = { key: string; value: string };

/** What the page keeps in the browser. */
export const storageCommands: Commands = {
  browser_storage: { failure: "Storage read failed: ", run: snapshotStorage },
  browser_storage_delete: {
    failure: "Storage delete failed: ",
    run({ scope, key }) {
      if (scope === "cookies") expireCookie(String(key));
      else storageOf(scope).removeItem(String(key));
      return snapshotStorage();
    },
  },
  browser_storage_clear: {
    failure: "Storage clear failed: ",
    run({ scope }) {
      // The list is complete before the loop starts, so expiring cookies does not disturb the
      // iteration.
      if (scope === "cookies") for (const { key } of cookies()) expireCookie(key);
      else storageOf(scope).clear();
      return snapshotStorage();
    },
  },
};

function snapshotStorage() {
  return {
    origin: location.origin,
    localStorage: entriesOf(localStorage),
    sessionStorage: entriesOf(sessionStorage),
    cookies: cookies(),
  };
}

function storageOf(scope: unknown): Storage {
  if (scope === "localStorage") return localStorage;
  if (scope === "sessionStorage") return sessionStorage;
  // Throwing here keeps an unknown scope from clearing some default store.
  throw new Error(`Unknown scope: ${scope}`);
}

function entriesOf(storage: Storage): Entry[] {
  const keys = Array.from({ length: storage.length }, (_, index) => storage.key(index));
  return keys.filter((key) => key !== null).map((key) => ({ key, value: storage.getItem(key) ?? "" }));
}

function cookies(): Entry[] {
  // Splitting an empty string would yield one entry with an empty key.
  if (document.cookie === "") return [];
  return document.cookie.split("; ").map((cookie) => {
    // Only the first "=" separates: "a=b=c" gives the key "a" and the value "b=c".
    const at = cookie.indexOf("=");
    if (at === -1) return { key: cookie, value: "" };
    return { key: decodeURIComponent(cookie.slice(0, at)), value: decodeURIComponent(cookie.slice(at + 1)) };
  });
}

/** A page is not told for which path and domain a cookie was set. */
function expireCookie(name: string): void {
  // An expired write removes a cookie only if name, path and domain all match, so two paths and
  // three domain forms make six attempts. Those that match nothing leave nothing behind.
  const { hostname, pathname } = location;
  for (const path of ["/", pathname]) {
    for (const domain of ["", `; domain=${hostname}`, `; domain=.${hostname}`]) {
      // biome-ignore lint/suspicious/noDocumentCookie: the newer way cannot be used without waiting.
      document.cookie = `${encodeURIComponent(name)}=; expires=${new Date(0).toUTCString()}; path=${path}${domain}`;
    }
  }
}
