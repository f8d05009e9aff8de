import { lookup } from "node:dns/promises";
import type { Platform } from "#platform/types.ts";
import type { PreviewHttpsTrust } from "./preview-https.ts";

/** Safari asks the system, and Macs know names below `localhost` only since macOS 26. */
const isKnownToSystem = (host: string) =>
  lookup(host).then(
    () => true,
    () => false,
  );

/** Opens a link outside the application. Before a preview is shown to a browser that would warn of it, the person is asked. */
export async function openExternalWithPreviewTrust(
  url: string,
  {
    platform,
    previewHttps,
    resolves = isKnownToSystem,
  }: {
    platform: Pick<Platform, "message" | "openExternal">;
    previewHttps: Pick<PreviewHttpsTrust, "isPreviewUrl" | "plainAddress" | "status" | "trust">;
    resolves?: (host: string) => Promise<boolean>;
  },
): Promise<void> {
  if (await previewHttps.isPreviewUrl(url)) {
    const plain = (await resolves(new URL(url).hostname)) ? null : await previewHttps.plainAddress(url);
    if (plain) return platform.openExternal(plain);
    const { notice, trusted } = await previewHttps.status();
    if (!trusted) {
      const answer = await platform.message({
        type: "question",
        message: "Trust Tarnwick’s local HTTPS certificate",
        detail: [
          "The in-app preview already trusts this certificate. Other browsers need it in your login keychain. macOS may ask for your password.",
          ...(notice ? [notice] : []),
        ].join("\n\n"),
        buttons: ["Trust and open in browser", "Cancel"],
        default: 0,
        cancel: 1,
      });
      if (answer !== 0) return;
      await previewHttps.trust();
    }
  }
  await platform.openExternal(url);
}
