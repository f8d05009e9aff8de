import { APP_ORIGIN } from "./app-origin.ts";

/**
 * The script that Chromium runs before the page's own: the built bridge with the window's secret as the argument of a
 * function around it, so that the secret is nowhere in the page's reach. Only the main frame of the page that the
 * application itself opened runs it; frames and other pages of the origin pass it by.
 */
export function bridgeScript(options: { source: string; secret: string; page: string }): string {
  const path = JSON.stringify(new URL(options.page).pathname);
  return `if (window === window.top && origin === ${JSON.stringify(APP_ORIGIN)} && location.pathname === ${path}) {
  ((tarnwickLinkSecret) => {
${options.source}
  })(${JSON.stringify(options.secret)});
}`;
}
