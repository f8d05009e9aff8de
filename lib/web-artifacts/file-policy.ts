import {
  ARTIFACT_FONT_CDN_SOURCES,
  ARTIFACT_SANDBOX,
  ARTIFACT_SCRIPT_CDN_SOURCES,
  ARTIFACT_STYLE_CDN_SOURCES,
} from "#shared/transcript/web-artifacts/isolation.ts";

/**
 * Keeps a page that an agent wrote to the files under that address and the public libraries, whatever opens it: its
 * sandbox is part of the answer.
 */
export const artifactContentSecurityPolicy = (files: string): string =>
  [
    `sandbox ${ARTIFACT_SANDBOX}`,
    "default-src 'none'",
    `script-src 'unsafe-inline' 'unsafe-eval' ${files} ${ARTIFACT_SCRIPT_CDN_SOURCES.join(" ")}`,
    `style-src 'unsafe-inline' ${files} ${ARTIFACT_STYLE_CDN_SOURCES.join(" ")}`,
    `img-src ${files} data: blob:`,
    `font-src ${files} data: ${ARTIFACT_FONT_CDN_SOURCES.join(" ")}`,
    `media-src ${files} data: blob:`,
    `connect-src ${files}`,
    `frame-src ${files}`,
    "worker-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join("; ");
