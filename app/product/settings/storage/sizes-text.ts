/*
 * Joins sizes into one line, which names Docker only if something is there.
 */
import { sizeText } from "../../shell/base/figure-texts.ts";

/** "3.8 MB · 1.2 GB in Docker". */
export function sizesText({ bytes, dockerBytes }: { bytes: number; dockerBytes: number }): string {
  return sizeText(bytes) + (dockerBytes > 0 ? ` · ${sizeText(dockerBytes)} in Docker` : "");
}
