import type { PreviewMessage } from "#shared/preview-messages.ts";
import type { WindowLink } from "./window-link.ts";

type NavigationType = Extract<PreviewMessage, { type: "tarn:navigation" }>["navigationType"];

const TITLE_MS = 1_000;

/** Tells the window when the page waits for its next document. */
export function reportLoading(link: WindowLink): void {
  let awaited: NavigateEvent | null = null;
  const finish = () => {
    awaited = null;
    link.post({ type: "tarn:loading", loading: false });
  };
  // Unlike "beforeunload" this leaves out downloads, and lets the browser keep the page for the way back.
  navigation.addEventListener("navigate", (event) => {
    if (event.defaultPrevented || event.hashChange || event.downloadRequest !== null) return;
    awaited = event;
    link.post({ type: "tarn:loading", loading: true });
    event.signal.addEventListener("abort", () => awaited === event && finish());
  });
  navigation.addEventListener("navigatesuccess", finish);
  navigation.addEventListener("navigateerror", finish);
  window.addEventListener("pageshow", finish);
}

/** Tells the window where the page is, and what it is called. */
export function reportNavigation(link: WindowLink): void {
  let title = document.title;
  const report = (navigationType: NavigationType) =>
    link.post({ type: "tarn:navigation", url: location.href, title: document.title, navigationType });

  const after = (change: History["pushState"], type: NavigationType): History["pushState"] =>
    function (this: History, ...args) {
      change.apply(this, args);
      report(type);
    };
  history.pushState = after(history.pushState, "push");
  history.replaceState = after(history.replaceState, "replace");
  window.addEventListener("popstate", () => report("traverse"));
  window.addEventListener("hashchange", () => report("traverse"));

  report("load");

  // Pages set their title some time after they have moved on, and no event tells.
  setInterval(() => {
    if (document.title === title) return;
    title = document.title;
    report("replace");
  }, TITLE_MS);
}
