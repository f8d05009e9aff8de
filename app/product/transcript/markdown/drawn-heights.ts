import { z } from "zod";
import { rememberedMap } from "../../shell/base/remembered-map.ts";

const heights = rememberedMap("tarn-local:drawn-heights", z.number(), 1_000);

/** Pictures can be long. */
const MAX_SUMMED = 100_000;

/** Names a source by its length and a checksum: two that share a name would share a height for a moment. */
function nameOf(source: string): string {
  let sum = 0;
  for (let at = 0; at < Math.min(MAX_SUMMED, source.length); at++)
    sum = (Math.imul(sum, 31) + source.charCodeAt(at)) | 0;
  return `${source.length}:${(sum >>> 0).toString(36)}`;
}

/** How high the drawing of this source was when it was last seen, or 0. */
export const drawnHeight = (source: string): number => heights.get(nameOf(source)) ?? 0;

/** Keeps the height, so that the text below has its place when the drawing comes again. */
export function keepDrawnHeight(source: string, height: number): void {
  if (drawnHeight(source) !== height) heights.set(nameOf(source), height);
}
