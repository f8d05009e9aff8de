/*
 * Turns JSON questions from a socket into actions on the recorded desktop, the screen, the windows
 * and the application's callbacks. The schema checks a question first, and its `do` field then
 * picks the branch in `carryOut`. What the branch returns goes back as JSON, with null for
 * undefined, and whatever throws on the way becomes an error for the asker.
 */
import type { Server } from "node:net";
import { z } from "zod";
import type { LoopbackWindow } from "./app-window.ts";
import { answerQuestions } from "./question-socket.ts";
import type { RecordedDesktop } from "./recorded-desktop.ts";
import type { Screen } from "./screen.ts";

const point = z.strictObject({ x: z.number(), y: z.number() });
/**
 * An empty path leads to no item, so it is refused before `press` runs.
 */
const menuPath = z.array(z.string()).min(1);

/** What a test can do that a person does outside of the pages. Pages it reaches through the DevTools address. */
export const testRequestSchema = z.discriminatedUnion("do", [
  /** Menus, tray, Dock, notifications, open dialogs, opened links: all that was recorded. */
  z.strictObject({ do: z.literal("look") }),
  z.strictObject({ do: z.literal("windows") }),
  z.strictObject({ do: z.literal("devtools") }),
  z.strictObject({ do: z.literal("press"), in: z.enum(["menu", "tray", "dock"]), path: menuPath }),
  z.strictObject({ do: z.literal("click-tray") }),
  z.strictObject({ do: z.literal("answer"), with: z.union([z.string(), z.number(), z.null()]) }),
  z.strictObject({ do: z.literal("click-notification"), index: z.int().min(0) }),
  z.strictObject({ do: z.literal("dismiss-notification"), index: z.int().min(0) }),
  z.strictObject({ do: z.literal("move-cursor"), to: point }),
  /** `target` is the window's id in DevTools. */
  z.strictObject({
    do: z.literal("window"),
    target: z.string(),
    step: z.enum(["focus", "minimise", "restore", "close"]),
  }),
  z.strictObject({ do: z.literal("activate") }),
  z.strictObject({ do: z.literal("open-url"), url: z.string() }),
  z.strictObject({ do: z.literal("open-file"), path: z.string() }),
  /** An update has been downloaded. */
  z.strictObject({ do: z.literal("download-update"), version: z.string() }),
  z.strictObject({ do: z.literal("quit") }),
]);
export type TestRequest = z.infer<typeof testRequestSchema>;

export type TestSocketOptions = {
  desktop: RecordedDesktop;
  screen: Screen<LoopbackWindow>;
  /**
   * Read anew for each request that needs it, so this must be the set that its owner keeps up to
   * date.
   */
  windows: ReadonlySet<LoopbackWindow>;
  theme(): string;
  devToolsAddress(): Promise<string>;
  activate(): void;
  openUrl(url: string): void;
  openFile(path: string): void;
  quit(): void;
};

export function openTestSocket(path: string, options: TestSocketOptions): Promise<Server> {
  return answerQuestions(path, (question) => carryOut(testRequestSchema.parse(question), options));
}

async function carryOut(request: TestRequest, options: TestSocketOptions): Promise<unknown> {
  const { desktop, screen, windows } = options;
  switch (request.do) {
    case "look": {
      const { menu, about, tray, dock, notifications, openedLinks, revealedPaths, dialogs } = desktop;
      const { cursor } = screen;
      // JSON leaves out functions, so handlers such as `click` do not reach the test. The position
      // of a notification in this list is the `index` that the notification requests expect.
      return {
        menu,
        about,
        tray,
        dock,
        notifications,
        openedLinks,
        revealedPaths,
        dialogs,
        cursor,
        theme: options.theme(),
      };
    }
    case "windows":
      return Promise.all([...windows].map(describeWindow));
    case "devtools":
      return options.devToolsAddress();
    case "press":
      // The tray may be null; the empty list then makes `press` throw that there is no such item.
      return desktop.press(request.in === "menu" ? desktop.menu : (desktop[request.in]?.menu ?? []), request.path);
    case "click-tray":
      return desktop.tray?.onClick();
    case "answer":
      // With no dialog open, this stays pending until the next one takes the answer. A test that
      // sends the answer first must not await it before opening the dialog.
      return desktop.answer(request.with);
    case "click-notification":
      // The entry is removed before its handler runs, and later ones move up: after a click on 0,
      // the former 1 is 0. An index past the end does nothing and answers null.
      return desktop.notifications.splice(request.index, 1)[0]?.onClick();
    case "dismiss-notification":
      return desktop.notifications.splice(request.index, 1)[0]?.onGone();
    case "move-cursor":
      return screen.steerCursor(request.to);
    case "window": {
      // Ids come asynchronously, so all are gathered before the search, which needs them at hand.
      const targets = await Promise.all([...windows].map(async (window) => ({ window, id: await window.targetId() })));
      const found = targets.find(({ id }) => id === request.target);
      if (!found) throw new Error("No such window.");
      // The step doubles as the method's name, so a new step in the schema needs a window method
      // called the same.
      return found.window[request.step]();
    }
    case "activate":
      return options.activate();
    case "download-update":
      // Only the event is sent; it has no effect until the application has replaced the empty
      // `tellOfUpdate`.
      return desktop.tellOfUpdate({ kind: "downloaded", version: request.version });
    case "open-url":
      return options.openUrl(request.url);
    case "open-file":
      return options.openFile(request.path);
    case "quit":
      return options.quit();
  }
}

async function describeWindow(window: LoopbackWindow) {
  const { title, ghost } = window;
  return { target: await window.targetId(), title, ghost, bounds: window.bounds(), ...window.state() };
}
