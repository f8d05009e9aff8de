import type { AppWindow, Platform } from "#platform/types.ts";
import { isRendererOrigin } from "#shared/links/app-origin.ts";
import { artifactViewerSlug } from "#shared/links/artifact-viewer.ts";
import { isAllowedExternalUrl } from "#shared/links/external-link.ts";
import { parseThreadLink } from "#shared/links/thread-link.ts";
import { isAppPage } from "./app-page.ts";

const ALLOWED = ["clipboard-sanitized-write", "fullscreen"];

export type LinkOpeners = {
  openArtifact(url: string): void;
  openThreadLink(url: string): void;
  openExternal(url: string): void;
};

/** Keeps an app window on the window app's page. Links that lead elsewhere open where they belong, or nowhere. */
export function lockDownWindow(window: AppWindow, openers: LinkOpeners): void {
  window.onOpenWindow((url) => {
    if (!openOwnLink(url, openers)) openOutside(url, openers);
  });
  window.onNavigate((url) => {
    if (openOwnLink(url, openers)) return false;
    if (isAppPage(url)) return true;
    openOutside(url, openers);
    return false;
  });
}

/**
 * Refuses pages every permission, save that the window app may write text to the clipboard, fill the screen with a recording,
 * and record what the person dictates. Other documents of its origin are kept from that by the policy that they come with.
 */
export function denyPermissions(platform: Pick<Platform, "allowPermission">): void {
  platform.allowPermission((permission, { url, mainFrame }) => {
    const isAllowed = ALLOWED.includes(permission) || (permission === "microphone" && mainFrame);
    return isAllowed && isRendererOrigin(url);
  });
}

function openOwnLink(url: string, openers: LinkOpeners): boolean {
  if (artifactViewerSlug(url)) openers.openArtifact(url);
  else if (parseThreadLink(url)) openers.openThreadLink(url);
  else return false;
  return true;
}

function openOutside(url: string, openers: LinkOpeners): void {
  if (isAllowedExternalUrl(url)) openers.openExternal(url);
}
