import { failureMessage } from "../status/failure-message.ts";

/** What a page says in place of what it could not load; the detail is empty when the error tells nothing. */
export function loadErrorTexts(resource: string, error?: unknown) {
  return {
    title: `Could not load ${resource}`,
    text: `We couldn't load your ${resource}. Try again.`,
    detail: failureMessage(error, ""),
  };
}

/** What the window says where it has no page, or only the cloud app has one. */
export function notFoundTexts(cloudOnly: boolean) {
  return cloudOnly
    ? {
        figure: null,
        title: "Only in the Tarn cloud app",
        text: "This part of Tarn is not in Tarn Local yet. Open the Tarn cloud app to use it.",
      }
    : {
        figure: "404",
        title: "Page not found",
        text: "We couldn't find that page. It may have been deleted, or the link might be off.",
      };
}
