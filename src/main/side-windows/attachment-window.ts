/*
 * Opens a side window on the address of a single forum attachment and keeps it there. The id is
 * validated and put in lower case before it becomes part of the address. Links to elsewhere go to
 * the external opener if they are allowed, and otherwise lead nowhere.
 */
import { forumAttachmentUrl } from "#lib/forum/media-rules.ts";
import type { AppWindow, WindowOptions } from "#platform/types.ts";
import { uuidSchema } from "#shared/ids.ts";
import { LOCAL_APP_ORIGIN } from "#shared/links/app-origin.ts";
import { isAllowedExternalUrl } from "#shared/links/external-link.ts";
import { PRODUCT_NAME } from "../identity/app-identity.ts";
import { openSideWindow } from "./side-window.ts";

export const ATTACHMENT_WINDOW_OPTIONS: WindowOptions = {
  width: 1_000,
  height: 760,
  minWidth: 420,
  minHeight: 320,
  title: PRODUCT_NAME,
  bridge: false,
  firstClick: false,
};

export type AttachmentWindowDeps = {
  create(options: WindowOptions): AppWindow;
  openExternal(url: string): void;
  hidden: boolean;
};

/** Shows one attachment of the forum, and nothing else, in a window of its own. Null when the id names none. */
export function openForumAttachmentWindow(id: string, deps: AttachmentWindowDeps): AppWindow | null {
  const uuid = uuidSchema.safeParse(id).data;
  if (!uuid) return null;
  const attachmentUrl = LOCAL_APP_ORIGIN + forumAttachmentUrl(uuid.toLowerCase());
  const openOutside = (url: string) => {
    if (isAllowedExternalUrl(url)) deps.openExternal(url);
  };
  return openSideWindow({
    ...deps,
    url: attachmentUrl,
    window: ATTACHMENT_WINDOW_OPTIONS,
    onOpenWindow: openOutside,
    onNavigate(url) {
      // The comparison is exact, so even the same attachment with another query does not load in
      // this window. A refused address may still open outside.
      if (url === attachmentUrl) return true;
      openOutside(url);
      return false;
    },
  });
}
