import type { BackgroundFocus } from "./background-focus.ts";
import type { WindowLink } from "./window-link.ts";

/**
 * Turns what the page opens of its own and the thread's other apps into tabs of the preview, and lets it lead there. Other
 * sites mostly refuse to stand in a frame: they are opened as windows, which the application hands to the person's browser.
 */
export function keepInPreview(link: WindowLink, focus: BackgroundFocus): void {
  const openTab = (url: URL, inBackground: boolean) =>
    link.post({ type: "tarn:open-tab", url: url.href, background: focus.background || inBackground });
  const openWindow = window.open;
  const isOfApps = ({ origin }: URL) => origin === location.origin || link.apps.includes(origin);
  const appAddress = (address: string | URL | null | undefined): URL | null => {
    const url = address ? URL.parse(address, document.baseURI) : null;
    return url && /^https?:$/.test(url.protocol) && isOfApps(url) ? url : null;
  };

  window.open = function (this: Window, ...args) {
    const [address, name, features] = args;
    const url = appAddress(address);
    if (!url || !isNewTab(name || "_blank") || asksForWindow(String(features ?? "")))
      return openWindow.apply(this, args);
    openTab(url, false);
    return null;
  };

  const followLink = (click: MouseEvent) => {
    if (click.defaultPrevented || click.altKey || click.button > 1) return;
    // The link may stand in a component, which the event's target then hides.
    const anchor = click.composedPath().find((at): at is Element => at instanceof Element && at.matches("a[href]"));
    if (!anchor || anchor.hasAttribute("download")) return;
    const { ctrlKey, metaKey, shiftKey } = click;
    const isAside = ctrlKey || metaKey || click.button === 1;
    const target = anchor.getAttribute("target") ?? document.querySelector("base[target]")?.getAttribute("target");
    const url = appAddress(anchor.getAttribute("href"));
    if (!url || !(isNewTab(target) || isAside || shiftKey)) return;
    click.preventDefault();
    openTab(url, isAside && !shiftKey);
  };
  document.addEventListener("click", followLink);
  document.addEventListener("auxclick", followLink);

  navigation.addEventListener("navigate", (event) => {
    const url = URL.parse(event.destination.url);
    if (!event.cancelable || event.downloadRequest !== null || !url || isOfApps(url)) return;
    event.preventDefault();
    // Nothing before this may open a window: one click opens one.
    openWindow.call(window, url.href, "_blank");
  });
}

const isNewTab = (target: string | null | undefined) => String(target).toLowerCase() === "_blank";

/** Whether the features of a new window tell its size or place, or ask for a pop-up. */
const asksForWindow = (features: string) =>
  /(?:^|[\s,])(?:popup(?=\s*(?:,|$))|popup\s*=\s*(?:yes|true|1)\b|(?:width|height|left|top)\s*=\s*[^\s,])/i.test(
    features,
  );
