import { sleep } from "#shared/waiting.ts";

const ATTEMPTS = 6;
const WAIT_MS = 400;

/**
 * Loads a part of the window that comes when it is first needed. When the machine's networks change, as they do when a
 * container starts, the browser gives up what is on its way: that is asked for again.
 */
export async function loadPart<Part>(
  load: () => Promise<Part>,
  /** Whether the failure is one of loading. */
  { mayPass = () => true }: { mayPass?(error: unknown): boolean } = {},
): Promise<Part> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await load();
    } catch (error) {
      if (attempt === ATTEMPTS || !mayPass(error)) throw error;
      await sleep(WAIT_MS * attempt);
      loadStylesAgain(error);
    }
  }
}

/** Whether something failed because the browser lost a part on its way, and not by itself. */
export const isLost = (error: unknown): boolean => /dynamically imported module|preload CSS/.test(String(error));

/** Styles are asked for once only, so that a part whose styles failed would come without them. */
function loadStylesAgain(error: unknown): void {
  const [, href] = /preload CSS for (\S+)/.exec(String(error)) ?? [];
  const link = href && document.querySelector(`link[rel="stylesheet"][href="${CSS.escape(href)}"]`);
  if (link) link.replaceWith(link.cloneNode());
}
