import type { Platform } from "#platform/types.ts";
import type { PreviewHttpsTrust } from "./preview-https.ts";

/** Opens a link outside the application. Before a preview is shown to a browser that would warn of it, the person is asked. */
export async function openExternalWithPreviewTrust(
  url: string,
  {
    platform,
    previewHttps,
  }: {
    platform: Pick<Platform, "message" | "openExternal">;
    previewHttps: Pick<PreviewHttpsTrust, "isPreviewUrl" | "status" | "trust">;
  },
): Promise<void> {
  if (await previewHttps.isPreviewUrl(url)) {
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
