/*
 * Posts uncaught errors and unhandled rejections to the window, each with the page's path and
 * query at that moment.
 */
import type { WindowLink } from "../core/window-link.ts";

/** Shows the window what went wrong in the page without anybody catching it. */
export function captureErrors(link: WindowLink): void {
  const report = (message: string, source: string) =>
    link.post({ type: "tarn:error", message, source, path: location.pathname + location.search });
  window.addEventListener("error", ({ message, filename }) => report(message || "Unknown error", filename || ""));
  window.addEventListener("unhandledrejection", ({ reason }) => report(reasonText(reason), "unhandledrejection"));
}

/**
 * An object without a message is told as JSON, so { code: 7 } gives {"code":7}. Circular objects
 * throw there and get the general words.
 */
function reasonText(reason: unknown): string {
  const unknown = "Unhandled rejection";
  if (!reason) return unknown;
  if (typeof reason === "string") return reason;
  try {
    return String((reason as { message?: unknown }).message || JSON.stringify(reason) || unknown);
  } catch {
    return unknown;
  }
}
