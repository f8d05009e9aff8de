import { LOCAL_APP_ORIGIN } from "../../links/app-origin.ts";
import {
  ARTIFACT_FONT_CDN_SOURCES,
  ARTIFACT_SCRIPT_CDN_SOURCES,
  ARTIFACT_STYLE_CDN_SOURCES,
} from "../web-artifacts/isolation.ts";

export const VISUAL_REPLY_SANDBOX = "allow-scripts";

/**
 * The content security policy of a visual reply: inline code, what the application brings, the public CDNs, and no
 * connection anywhere.
 */
export const VISUAL_REPLY_CSP = [
  "default-src 'none'",
  `script-src 'unsafe-inline' ${LOCAL_APP_ORIGIN} ${ARTIFACT_SCRIPT_CDN_SOURCES.join(" ")}`,
  `style-src 'unsafe-inline' ${LOCAL_APP_ORIGIN} ${ARTIFACT_STYLE_CDN_SOURCES.join(" ")}`,
  "img-src data: blob: https:",
  `font-src data: ${LOCAL_APP_ORIGIN} ${ARTIFACT_FONT_CDN_SOURCES.join(" ")}`,
  "connect-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join("; ");
