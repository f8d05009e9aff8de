import { afterAll, afterEach, beforeAll } from "vitest";
import { BUILD_MS } from "./patience.ts";
import { PreviewHost } from "./preview-host.ts";

/** Opens pages as a preview shows them, as often as the tests of a file or a group like. */
export function previewedPages(): Pick<PreviewHost, "open"> {
  let host: PreviewHost | undefined;
  beforeAll(async () => {
    host = await PreviewHost.start();
  }, BUILD_MS);
  afterEach(() => host?.closePages());
  afterAll(() => host?.[Symbol.asyncDispose]());
  return { open: (html, options) => host!.open(html, options) };
}
