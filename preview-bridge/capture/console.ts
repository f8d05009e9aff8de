import type { ConsoleLevel } from "#shared/preview-messages.ts";
import type { WindowLink } from "../core/window-link.ts";
import { serializeArg } from "./serialized-value.ts";

const LEVELS: readonly ConsoleLevel[] = ["log", "info", "warn", "error", "debug"];

/** The library that draws pictures of the page warns of what it can't draw. That says nothing of the app. */
const isOfPictures = (first: unknown) => typeof first === "string" && /^\[snapdom/i.test(first);

/** Shows the window what the page logs. */
export function captureConsole(link: WindowLink): void {
  for (const level of LEVELS) {
    const own = console[level];
    if (typeof own !== "function") continue;
    console[level] = (...args: unknown[]) => {
      try {
        own.apply(console, args);
        if (!link.capturing || isOfPictures(args[0])) return;
        link.post({ type: "tarn:console", level, args: args.map(serializeArg), ts: Date.now() });
      } catch {
        // Logging never fails for the page, whatever it logs.
      }
    };
  }
}
