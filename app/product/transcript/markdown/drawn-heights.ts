import { z } from "zod";

const KEY = "tarn-local:drawn-heights";
const MAX_DRAWINGS = 1_000;
const heightsSchema = z.array(z.tuple([z.string(), z.number()]));

function read(storage: Storage): Map<string, number> {
  try {
    return new Map(heightsSchema.parse(JSON.parse(storage.getItem(KEY) ?? "[]")));
  } catch {
    return new Map(); // written by another version, or nowhere to read
  }
}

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
export const drawnHeight = (source: string, storage: Storage = localStorage): number =>
  read(storage).get(nameOf(source)) ?? 0;

/** Keeps the height, so that the text below has its place when the drawing comes again. */
export function keepDrawnHeight(source: string, height: number, storage: Storage = localStorage): void {
  const name = nameOf(source);
  const heights = read(storage);
  if (heights.get(name) === height) return;
  heights.delete(name);
  heights.set(name, height);
  try {
    storage.setItem(KEY, JSON.stringify([...heights].slice(-MAX_DRAWINGS)));
  } catch {
    // The text moves once then.
  }
}
