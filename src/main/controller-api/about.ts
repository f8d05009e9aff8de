import { accountName } from "#lib/runtime/account-name.ts";

/** What the window app learns about this installation. */
export type About = {
  /** The name under which the person's own posts appear. */
  viewerName: string;
  platform: string;
  appVersion: string;
};

export function defaultAbout(appVersion = "0.0.0"): About {
  return { viewerName: accountName().slice(0, 200) || "You", platform: process.platform, appVersion };
}
