// Pages and visual replies that agents write run in sandboxed frames. These are the public places that their
// markup may load from; everything else is shut out by the policy of their frame.

/** The sandbox of a web artifact's frame: no origin of its own, no navigation of the window, no pop-ups or forms. */
export const ARTIFACT_SANDBOX = "allow-scripts allow-downloads allow-modals";

const PACKAGE_SOURCES = ["https://cdn.jsdelivr.net", "https://cdnjs.cloudflare.com", "https://unpkg.com"] as const;
export const ARTIFACT_SCRIPT_CDN_SOURCES = [
  "https://cdn.tailwindcss.com",
  ...PACKAGE_SOURCES,
  "https://esm.sh",
] as const;
export const ARTIFACT_STYLE_CDN_SOURCES = [...PACKAGE_SOURCES, "https://fonts.googleapis.com"] as const;
export const ARTIFACT_FONT_CDN_SOURCES = ["https://fonts.gstatic.com"] as const;
