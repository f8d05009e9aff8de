import { LOCAL_APP_ORIGIN } from "#shared/links/app-origin.ts";
import { FRAME_RUNTIME_PATH } from "#shared/transcript/frame-runtime.ts";
import { VISUAL_REPLY_CSP } from "#shared/transcript/visual-replies/policy.ts";
import type { VisualTheme } from "./visual-theme.ts";

const runtime = (file: string) => `${LOCAL_APP_ORIGIN}${FRAME_RUNTIME_PATH}${file}`;

/** The page that shows the markup of a visual reply, in the window's look from the start. */
export function buildVisualReplyDocument(markup: string, initialTheme: VisualTheme | null = null): string {
  const theme = JSON.stringify(initialTheme).replaceAll("<", "\\u003c");
  return [
    '<!doctype html><html><head><meta charset="utf-8">',
    '<meta name="viewport" content="width=device-width,initial-scale=1">',
    `<meta http-equiv="Content-Security-Policy" content="${VISUAL_REPLY_CSP}">`,
    `<link rel="stylesheet" href="${runtime("visual-1.css")}">`,
    `<script type="application/json" id="tarn-visual-theme">${theme}</script>`,
    // Before the markup, whose own scripts call it.
    `<script src="${runtime("visual-1.js")}"></script></head>`,
    `<body><main id="tarn-visual-root">${markup}</main></body></html>`,
  ].join("");
}
