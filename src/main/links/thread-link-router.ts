import type { Log } from "#lib/log.ts";
import type { Platform } from "#platform/types.ts";
import { parseThreadLink, THREAD_LINK_SCHEME, threadLinkRoute } from "#shared/links/thread-link.ts";

export type ThreadLinkRouter = {
  /** Opens a thread link in a window; false when the address is none. */
  open(url: string): boolean;
  /** From now on links open at once. Gives the route for the first window: the newest link that came before. */
  start(): string | undefined;
};

/** Takes thread links from wherever they come, also before there is a window to show them. */
export function createThreadLinkRouter(options: { openWindow(route: string): void; log: Log }): ThreadLinkRouter {
  let started = false;
  let held: string | undefined;
  return {
    open(url) {
      const link = parseThreadLink(url);
      if (!link) {
        options.log("Ignored a link that is not a Tarnwick thread link.");
        return false;
      }
      const route = threadLinkRoute(link);
      if (started) options.openWindow(route);
      else held = route;
      return true;
    },
    start() {
      started = true;
      const route = held;
      held = undefined;
      return route;
    },
  };
}

/** The first thread link among launch arguments. */
export function threadLinkInArgv(argv: readonly string[]): string | null {
  return argv.find(isThreadLink) ?? null;
}

/** The launch arguments with this thread link, or none, in place of theirs. */
export function withThreadLink(argv: readonly string[], link?: string): string[] {
  return [...argv.filter((argument) => !isThreadLink(argument)), ...(link ? [link] : [])];
}

function isThreadLink(argument: string): boolean {
  return argument.startsWith(`${THREAD_LINK_SCHEME}:`) && parseThreadLink(argument) !== null;
}

/** Has the operating system send thread links to this application. Without it they still come as launch arguments. */
export function registerThreadLinkScheme(platform: Pick<Platform, "registerLinkScheme">, log: Log): void {
  try {
    platform.registerLinkScheme(THREAD_LINK_SCHEME);
  } catch (error) {
    log("Could not register Tarnwick as the handler for thread links.", error);
  }
}
